/*
 * Draws the menu item that has explainStatement open a statement's plan.
 */
import { MenuItem } from '../ui/menu-item'
import { explainStatement } from './explain-statement'

export function ExplainMenuItem() {
  return <MenuItem label="Explain Analyze…" hint="estimate first" onClick={explainStatement} />
}
