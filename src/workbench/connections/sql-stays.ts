/** Says what happens to the SQL when the user leaves data files. The questions before that show it. */
export const SQL_STAYS =
  'The SQL in its tabs stays with the files that are open now: open exactly the same files again to get it back.'
