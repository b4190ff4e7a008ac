import type { Snippet } from './snippet'

/** Written so that every engine understands as many of them as possible. */
export const BUILTIN_SNIPPETS: readonly Snippet[] = [
  {
    name: 'Select rows',
    prefix: 'sel',
    description: 'Rows of a table, with a condition',
    body: 'SELECT ${2:*}\nFROM ${1:table}\nWHERE ${3:condition}\nLIMIT ${4:100};$0',
  },
  {
    name: 'Select everything',
    prefix: 'ssf',
    description: 'The first rows of a table with all of its columns',
    body: 'SELECT *\nFROM ${1:table}\nLIMIT ${2:100};$0',
  },
  {
    name: 'Count rows',
    prefix: 'cnt',
    description: 'How many rows match a condition',
    body: 'SELECT count(*)\nFROM ${1:table}\nWHERE ${2:condition};$0',
  },
  {
    name: 'Count by group',
    prefix: 'grp',
    description: 'Rows for each value of a column, the most frequent first',
    body: 'SELECT ${2:column}, count(*) AS total\nFROM ${1:table}\nGROUP BY ${2:column}\nORDER BY total DESC;$0',
  },
  {
    name: 'Find duplicates',
    prefix: 'dup',
    description: 'Values that occur more than once',
    body: 'SELECT ${2:column}, count(*) AS total\nFROM ${1:table}\nGROUP BY ${2:column}\nHAVING count(*) > 1\nORDER BY total DESC;$0',
  },
  {
    name: 'Join',
    prefix: 'ij',
    description: 'Only the rows that have a counterpart',
    body: 'JOIN ${1:table} ${2:alias} ON ${2:alias}.${3:id} = ${4:other}.${5:id}$0',
  },
  {
    name: 'Left join',
    prefix: 'lj',
    description: 'All rows of the left table, with their counterpart if there is one',
    body: 'LEFT JOIN ${1:table} ${2:alias} ON ${2:alias}.${3:id} = ${4:other}.${5:id}$0',
  },
  {
    name: 'Common table expression',
    prefix: 'cte',
    description: 'A named query that the main one reads from',
    body: 'WITH ${1:name} AS (\n  SELECT ${3:*}\n  FROM ${2:table}\n)\nSELECT *\nFROM ${1:name};$0',
  },
  {
    name: 'Recursive query',
    prefix: 'rcte',
    description: 'Walks a tree from its root downwards',
    body: 'WITH RECURSIVE ${1:tree} AS (\n  SELECT ${3:id}, ${4:parent_id}, 1 AS depth\n  FROM ${2:table}\n  WHERE ${4:parent_id} IS NULL\n  UNION ALL\n  SELECT child.${3:id}, child.${4:parent_id}, parent.depth + 1\n  FROM ${2:table} child\n  JOIN ${1:tree} parent ON child.${4:parent_id} = parent.${3:id}\n)\nSELECT *\nFROM ${1:tree};$0',
  },
  {
    name: 'Newest row of each group',
    prefix: 'top1',
    description: 'One row for each value of a column',
    body: 'SELECT *\nFROM (\n  SELECT t.*, row_number() OVER (PARTITION BY ${2:column} ORDER BY ${3:created_at} DESC) AS place\n  FROM ${1:table} t\n) ranked\nWHERE place = 1;$0',
  },
  {
    name: 'Running total',
    prefix: 'rtot',
    description: 'Adds up a column row by row',
    body: 'SELECT ${2:day}, ${3:amount},\n  sum(${3:amount}) OVER (ORDER BY ${2:day}) AS running_total\nFROM ${1:table}\nORDER BY ${2:day};$0',
  },
  {
    name: 'Case',
    prefix: 'cs',
    description: 'A value that depends on conditions',
    body: 'CASE\n  WHEN ${1:condition} THEN ${2:value}\n  ELSE ${3:other}\nEND$0',
  },
  {
    name: 'Exists',
    prefix: 'ex',
    description: 'Whether another table has a matching row',
    body: 'EXISTS (\n  SELECT 1\n  FROM ${1:table}\n  WHERE ${2:condition}\n)$0',
  },
  {
    name: 'Insert row',
    prefix: 'ins',
    description: 'Adds a row to a table',
    body: 'INSERT INTO ${1:table} (${2:columns})\nVALUES (${3:values});$0',
  },
  {
    name: 'Update rows',
    prefix: 'upd',
    description: 'Changes the rows that match a condition',
    body: 'UPDATE ${1:table}\nSET ${2:column} = ${3:value}\nWHERE ${4:condition};$0',
  },
  {
    name: 'Delete rows',
    prefix: 'del',
    description: 'Removes the rows that match a condition',
    body: 'DELETE FROM ${1:table}\nWHERE ${2:condition};$0',
  },
  {
    name: 'Transaction',
    prefix: 'txn',
    description: 'Statements that take effect together or not at all',
    body: 'BEGIN;\n\n${1:-- statements}\n\nCOMMIT;$0',
  },
  {
    name: 'Create table',
    prefix: 'ctab',
    description: 'A table with a primary key',
    body: 'CREATE TABLE ${1:name} (\n  id ${2:bigint} PRIMARY KEY,\n  ${3:column} ${4:text} NOT NULL\n);$0',
  },
  {
    name: 'Create index',
    prefix: 'cidx',
    description: 'Speeds up conditions on a column',
    body: 'CREATE INDEX ${1:table}_${2:column}_idx ON ${1:table} (${2:column});$0',
  },
  {
    name: 'Add column',
    prefix: 'acol',
    description: 'A new column for a table',
    body: 'ALTER TABLE ${1:table}\nADD COLUMN ${2:name} ${3:text};$0',
  },
]
