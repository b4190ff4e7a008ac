import type { HealthScreenProps } from '../health-screens'

export function PostgresHealth(_props: HealthScreenProps) {
  return null
}
