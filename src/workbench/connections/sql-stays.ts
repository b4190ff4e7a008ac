/** What becomes of the SQL beside data files, for the questions before they are left. */
export const SQL_STAYS =
  'The SQL in its tabs stays with the files that are open now: open exactly the same files again to get it back.'
