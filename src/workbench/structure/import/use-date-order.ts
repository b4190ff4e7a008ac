import { useEffect, useState } from 'react'
import { dateOrderOf, type DateOrder } from '../../../shared/imports/iso-dates'
import { catalogText, run } from '../../base/run-catalog-query'

/** Returns how the session reads a date with slashes. Until the server has answered, the month comes first. */
export function useDateOrder(): DateOrder {
  const [order, setOrder] = useState<DateOrder>('MDY')
  useEffect(() => {
    run('SHOW DateStyle').then(
      ([row]) => setOrder(dateOrderOf(catalogText(row?.[0]))),
      () => {}, // whatever keeps it from answering will also keep it from importing
    )
  }, [])
  return order
}
