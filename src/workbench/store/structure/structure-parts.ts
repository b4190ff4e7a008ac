// The parts of a PostgreSQL table as its user describes them, before they are SQL. A blank text counts as
// none.

export const FK_ACTIONS = ['NO ACTION', 'RESTRICT', 'CASCADE', 'SET NULL', 'SET DEFAULT'] as const
export type FkAction = (typeof FK_ACTIONS)[number]

export const INDEX_METHODS = ['btree', 'hash', 'gist', 'gin', 'brin', 'spgist'] as const
export type IndexMethod = (typeof INDEX_METHODS)[number]

export interface ColumnSpec {
  readonly name: string
  readonly type: string
  readonly collation?: string | undefined // as SQL
  readonly nullable: boolean
  readonly default?: string | null | undefined
  readonly generatedAs?: string | undefined // computed from other columns
  readonly isVirtual?: boolean | undefined // computed when read, and not stored
  readonly identity?: 'always' | 'by default' | null | undefined
  readonly primaryKey?: boolean | undefined
  readonly unique?: boolean | undefined
  readonly comment?: string | undefined
}

export type ConstraintSpec =
  | { readonly type: 'primary' | 'unique'; readonly name?: string; readonly columns: Names }
  | { readonly type: 'check'; readonly name?: string; readonly expression: string }
  | ForeignKeySpec

export interface ForeignKeySpec {
  readonly type: 'foreign'
  readonly name?: string
  readonly columns: Names
  readonly refSchema: string
  readonly refTable: string
  readonly refColumns: Names // one for each of `columns`, in their order
  readonly onDelete?: FkAction
  readonly onUpdate?: FkAction
}

export interface IndexSpec {
  readonly name?: string // the server finds one
  readonly columns: Names
  readonly method?: IndexMethod
  readonly unique?: boolean
  readonly where?: string // only these rows
  readonly concurrently?: boolean // without locking the table, and so in no transaction
}

type Names = readonly string[]
