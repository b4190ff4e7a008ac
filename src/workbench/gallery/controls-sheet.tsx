/*
 * Draws one page that shows the workbench's shared controls side by side, in their looks and
 * states, with made-up contents. ControlsSheet places the cards, and each card is a component
 * without props, so the little state that some hold redraws just their own card. Hover, pressed
 * and focus are shown at rest through the classes `is-hover`, `is-active` and `is-focus`, which
 * count only once drawForcedStates has rewritten the style sheet. The browser tests find controls
 * by the labels, titles and values written here, so a change of wording can break them.
 */
import {
  Check,
  ChevronRight,
  Columns3,
  Copy,
  Download,
  Eye,
  Folder,
  PanelLeft,
  Play,
  Plus,
  RefreshCw,
  Star,
  Table2,
  Undo2,
  X,
} from 'lucide-react'
import { useState } from 'react'
import { DebouncedSettingsInput } from '../settings/debounced-settings-input'
import { Badge } from '../ui/badge'
import { Button, type ButtonLook } from '../ui/button'
import { Checkbox } from '../ui/checkbox'
import { DataTable } from '../ui/data-table'
import { Dot } from '../ui/dot'
import { Field } from '../ui/field'
import { IconButton } from '../ui/icon-button'
import { Input } from '../ui/input'
import { Kbd } from '../ui/kbd'
import { ChoiceLabel } from '../ui/label'
import { Pill, PillChevron, SplitPill } from '../ui/pill'
import { SectionHeading } from '../ui/section-heading'
import { Segmented } from '../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import { sidebarRowClass } from '../ui/sidebar-row-class'
import { SidebarSearch } from '../ui/sidebar-search'
import { StatTile } from '../ui/stat-tile'
import { Strip } from '../ui/strip'
import { Switch } from '../ui/switch'
import { Tag } from '../ui/tag'
import { TextArea } from '../ui/text-area'
import { ToolbarButton } from '../ui/toolbar-button'
import { ToolbarDivider, ToolbarGroup } from '../ui/toolbar-group'
import { ViewFooter } from '../ui/view-footer'
import { ViewTitle } from '../ui/view-title'
import { ViewToolbar } from '../ui/view-toolbar'
import { Card, Line } from './gallery-frame'

/**
 * From 1400 px on there are three columns, one for each stack of cards. Below that there are two,
 * and the third stack wraps into a second row under the first. The last block spans the full width
 * in both cases, because `col-span-full` does not depend on the number of columns.
 */
export function ControlsSheet() {
  return (
    <div className="grid grid-cols-[620px_minmax(420px,1fr)] gap-3 p-2 min-[1400px]:grid-cols-[620px_1fr_340px]">
      <div className="flex flex-col gap-3">
        <Buttons />
        <SizesAndIcons />
        <ToolbarGroups />
      </div>
      <div className="flex flex-col gap-3">
        <Fields />
        <Strips />
      </div>
      <div className="flex flex-col gap-3">
        <Choices />
        <Marks />
        <SidebarRows />
      </div>
      <div className="col-span-full">
        <FullPageView />
      </div>
    </div>
  )
}

/**
 * One table row for each entry. The type takes the names from ButtonLook, so a misspelled or
 * removed variant fails the type check, but a newly added one goes unnoticed until it gets a row
 * here. The variant is also the React key of its row, so it may stand here only once.
 */
const buttons: [NonNullable<ButtonLook['variant']>, string][] = [
  ['primary', 'Connect'],
  ['secondary', 'Save'],
  ['outline', 'Columns'],
  ['ghost', 'Settings'],
  ['destructive', 'Delete'],
  ['link', 'Open log'],
]

/**
 * Crosses the variants with the states, 6 rows of 5 buttons. The headings and the list of classes
 * in the body are tied by their order alone: the empty heading stands over the variant names, the
 * next four over the classes, and Disabled over the last cell, which is written out by itself. A
 * new state therefore needs an entry at the same place in both lists.
 */
function Buttons() {
  // The pressed cell gets `is-hover` as well, because a button under a pressed pointer is hovered
  // too and both rules of the style sheet apply. Disabled uses the real property instead of a
  // class, with a title that gives the reason.
  return (
    <Card title="Buttons">
      <table className="w-full table-fixed">
        <thead className="text-left text-12 text-fg-2">
          <tr>
            {['', 'Rest', 'Hover', 'Pressed', 'Focus', 'Disabled'].map((state) => (
              <th key={state} className="pb-1 font-normal">
                {state}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {buttons.map(([variant, label]) => (
            <tr key={variant} className="h-8.5">
              <th className="text-left text-12 font-normal text-fg-2">{variant}</th>
              {['', 'is-hover', 'is-active is-hover', 'is-focus'].map((state) => (
                <td key={state}>
                  <Button variant={variant} className={state}>
                    {label}
                  </Button>
                </td>
              ))}
              <td>
                <Button variant={variant} disabled title="Why it cannot be used now">
                  {label}
                </Button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </Card>
  )
}

/**
 * The pixel numbers in the button texts are plain text and are not measured, so they have to be
 * changed by hand along with the sizes. Buttons that hold just an icon have no text to be named
 * by, which is why each carries a label.
 */
function SizesAndIcons() {
  // The tooltip test hovers the disabled Export button and expects its title in the bubble, not
  // its label. It also takes the last button named Columns on the page, which is the icon button
  // here and not one of the outline row in the Buttons card. Another button of that name further
  // down would be picked instead.
  return (
    <Card title="Sizes and icons">
      <Line>
        <Button size="xs">
          <Plus /> xs 22
        </Button>
        <Button size="sm">
          <Plus /> sm 24
        </Button>
        <Button>
          <Plus /> default 28
        </Button>
        <Button size="lg">
          <Plus /> lg 32
        </Button>
        <SplitPill>
          <Pill>
            <Play className="fill-current text-accent" /> Run{' '}
            <Kbd className="bg-transparent px-0">Ctrl+Enter</Kbd>
          </Pill>
          <PillChevron aria-label="Run options" />
        </SplitPill>
      </Line>
      <Line>
        <Button size="icon" aria-label="Copy">
          <Copy />
        </Button>
        <Button size="icon-sm" aria-label="Copy">
          <Copy />
        </Button>
        <Button size="icon-xs" aria-label="Copy">
          <Copy />
        </Button>
        <IconButton label="Copy">
          <Copy />
        </IconButton>
        <IconButton label="Copy" variant="plain">
          <Copy />
        </IconButton>
        <IconButton label="Columns" variant="plain" active>
          <Columns3 />
        </IconButton>
        <IconButton label="Export" title="Nothing to export yet" variant="plain" disabled>
          <Download />
        </IconButton>
        <span className="text-fg-2">Icon buttons: control, plain, pressed, disabled</span>
      </Line>
    </Card>
  )
}

/**
 * The first two groups serve the tooltip test. "Hide left sidebar" has a title that ends in a
 * shortcut in brackets, which the bubble shows as a separate key, while "Discard pending changes"
 * has no title, so its label is what appears. The test goes from one to the other, so they must
 * both stay in sight.
 */
function ToolbarGroups() {
  // The number of changes is written twice, in the label of the commit button and in the span
  // after it. Both are fixed text and have to agree.
  return (
    <Card title="Toolbar groups" bare>
      <Line>
        <ToolbarGroup>
          <ToolbarButton label="Hide left sidebar" title="Hide left sidebar (Ctrl+B)" active>
            <PanelLeft />
          </ToolbarButton>
        </ToolbarGroup>
        <ToolbarGroup className="inset-ring-accent">
          <ToolbarButton label="Discard pending changes">
            <X />
          </ToolbarButton>
          <ToolbarButton label="Preview pending changes">
            <Eye />
          </ToolbarButton>
          <ToolbarButton label="Commit 2 changes" tone="accent">
            <Check />
          </ToolbarButton>
          <span className="min-w-5 pr-2 pl-0.5 text-center text-12 font-semibold tabular-nums">
            2
          </span>
        </ToolbarGroup>
        <ToolbarGroup className="inset-ring-warning">
          <span className="pr-1 pl-2.5 font-medium">Transaction open</span>
          <ToolbarDivider />
          <ToolbarButton label="Commit transaction" tone="accent">
            <Check />
          </ToolbarButton>
          <ToolbarButton label="Roll back transaction" tone="danger">
            <Undo2 />
          </ToolbarButton>
          <ToolbarButton label="Reload" disabled>
            <RefreshCw />
          </ToolbarButton>
        </ToolbarGroup>
      </Line>
    </Card>
  )
}

/** Stores what is typed without a button. Its value stays empty, since the page never sees a stored secret. */
function SecretField() {
  // Each text handed over, in order, with refused and repeated ones included, so the hint doubles
  // as a log of the attempts. After "key", "key2" and a "wrong" that is tried twice it reads
  // "Stored: key, key2, wrong, wrong". While the list is empty the hint ends in a space after the
  // colon, and the test compares it exactly.
  const [stored, setStored] = useState<readonly string[]>([])
  return (
    <Field layout="row" label="API key" hint={`Stored: ${stored.join(', ')}`}>
      {(control) => (
        <DebouncedSettingsInput
          {...control}
          type="password"
          value=""
          onCommit={async (text) => {
            // Lists the text before it is judged, so a refused one shows up too. A new array is
            // needed, since React does not redraw for one that was changed in place.
            setStored([...stored, text])
            // A string is the message of a refusal, and null means the text was taken. Just the
            // exact text "wrong" is refused, which gives the test a way to see the field try the
            // same text again on blur.
            return text === 'wrong' ? 'The keyring refused it.' : null
          }}
        />
      )}
    </Field>
  )
}

/**
 * Field hands its child function the props that tie the control to it, and they must be spread
 * onto the element that takes the focus: the input itself, or the trigger in the case of a Select.
 * The examples cover a forced focus, an error, a hint on a disabled input, a list with a disabled
 * item, and a list of 40 items that starts with no choice and so shows its placeholder. The tests
 * use the Name input as the first text box of the page and find the TLS list by its label.
 */
function Fields() {
  // SidebarSearch takes its value from outside, so the typed text has to be held here to show up
  // at all. It filters nothing. The plain inputs of this card start from `defaultValue` instead
  // and need no state.
  const [search, setSearch] = useState('')
  return (
    <Card title="Fields">
      <div className="grid grid-cols-2 gap-3">
        <Field label="Name">
          {(control) => <Input {...control} placeholder="Connection name" />}
        </Field>
        <Field label="Host">
          {(control) => (
            <Input {...control} className="is-focus font-mono" defaultValue="pg.shop.net" />
          )}
        </Field>
        <Field label="Port" error="Nothing answers on this port.">
          {(control) => (
            <Input {...control} type="number" className="font-mono" defaultValue="54320" />
          )}
        </Field>
        <Field label="Database" hint="Chosen by the workspace.">
          {(control) => <Input {...control} disabled className="font-mono" defaultValue="shop" />}
        </Field>
        <Field label="TLS">
          {(control) => (
            <Select defaultValue="full">
              <SelectTrigger {...control}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                <SelectItem value="disable">Disable</SelectItem>
                <SelectItem value="require">Require</SelectItem>
                <SelectItem value="full">Verify full</SelectItem>
                <SelectItem value="insecure" disabled>
                  Insecure
                </SelectItem>
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="Group" error="Choose a group.">
          {(control) => (
            <Select>
              <SelectTrigger {...control}>
                <SelectValue placeholder="Choose a group" />
              </SelectTrigger>
              <SelectContent>
                {Array.from({ length: 40 }, (_, index) => (
                  <SelectItem key={index} value={String(index)}>
                    Group {index + 1}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
      </div>
      <Field label="Run after connecting">
        {(control) => (
          <TextArea
            {...control}
            rows={2}
            defaultValue={"SET search_path = sales, public;\nSET statement_timeout = '30s';"}
          />
        )}
      </Field>
      <SidebarSearch value={search} onChange={setSearch} placeholder="Search settings…" />
      <SecretField />
      <Field layout="row" label="Password" error="The server rejected this password.">
        {(control) => <Input {...control} type="password" defaultValue="not a real one" />}
      </Field>
    </Card>
  )
}

/**
 * The negative side margin lets the strips reach out past the other contents of the card. The
 * first strip holds loose buttons, the second is a footer with its top border taken away.
 */
function Strips() {
  // Has to equal the `value` of one of the options, or no segment would count as chosen. It is
  // separate from the `view` of the Choices card, so the two do not move together.
  const [view, setView] = useState('data')
  return (
    <Card title="Strips">
      <div className="-mx-4 border-t border-line">
        <Strip className="bg-background">
          <Button size="sm" variant="ghost">
            Safe Run
          </Button>
          <IconButton label="Add more filters" variant="plain">
            <Plus />
          </IconButton>
        </Strip>
        <Strip footer className="border-t-0">
          <Segmented
            ariaLabel="View"
            size="sm"
            value={view}
            onChange={setView}
            options={[
              { value: 'data', label: 'Data' },
              { value: 'structure', label: 'Structure' },
              { value: 'ddl', label: 'DDL' },
            ]}
          />
        </Strip>
      </div>
    </Card>
  )
}

/**
 * Boxes and switches with `defaultChecked`, or with nothing, keep their own state. The one marked
 * "Some" is given a fixed `checked` and no handler, so nothing in this card ever changes it from
 * the half-ticked look.
 */
function Choices() {
  const [list, setList] = useState('items')
  // Chosen segment of the group named "Result", which the arrow key test walks through. That test
  // needs this start value, the order of the options, and the disabled Chart at the end: going
  // right from Message has to skip Chart and come round to Data.
  const [view, setView] = useState('data')
  // Moves the chosen segment and nothing else; the colours of the page do not follow it.
  const [mode, setMode] = useState('light')
  return (
    <Card title="Choices">
      <Line>
        <ChoiceLabel>
          <Checkbox defaultChecked /> Wrap long lines
        </ChoiceLabel>
        <ChoiceLabel>
          <Checkbox /> Hidden
        </ChoiceLabel>
        <ChoiceLabel>
          <Checkbox checked="indeterminate" /> Some
        </ChoiceLabel>
        <ChoiceLabel>
          <Checkbox disabled /> Locked
        </ChoiceLabel>
      </Line>
      <Line>
        <ChoiceLabel>
          <Switch defaultChecked /> MCP server
        </ChoiceLabel>
        <ChoiceLabel>
          <Switch /> Unmasked
        </ChoiceLabel>
        <ChoiceLabel>
          <Switch disabled /> Off
        </ChoiceLabel>
      </Line>
      <Segmented
        stretch
        ariaLabel="List"
        value={list}
        onChange={setList}
        options={[
          { value: 'items', label: 'Items' },
          { value: 'queries', label: 'Queries' },
          { value: 'history', label: 'History' },
        ]}
      />
      <Line>
        <Segmented
          size="sm"
          ariaLabel="Result"
          value={view}
          onChange={setView}
          options={[
            { value: 'data', label: 'Data' },
            { value: 'message', label: 'Message' },
            { value: 'chart', label: 'Chart', title: 'No numbers to draw', disabled: true },
          ]}
        />
        <Segmented
          variant="track"
          ariaLabel="Mode"
          value={mode}
          onChange={setMode}
          options={[
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
          ]}
        />
      </Line>
    </Card>
  )
}

/**
 * `as const` on the list of dots keeps each tone a literal type, so it can be checked against the
 * tones Dot accepts; without it they would widen to plain strings. The word is the React key there
 * and must differ from row to row. The last button has its shortcut in brackets at the end of the
 * title, the form that the tooltip test sees split into text and key.
 */
function Marks() {
  return (
    <Card title="Marks">
      <Line>
        <Badge>neutral</Badge>
        <Badge tone="accent">accent</Badge>
        <Badge tone="warn">warn</Badge>
        <Badge tone="danger">danger</Badge>
      </Line>
      <Line>
        <Tag tag="local" />
        <Tag tag="dev" />
        <Tag tag="staging" />
        <Tag tag="prod" />
      </Line>
      <Line>
        {(
          [
            ['success', 'Healthy'],
            ['warning', 'Warning'],
            ['danger', 'Critical'],
            ['neutral', 'Unavailable'],
          ] as const
        ).map(([tone, word]) => (
          <span key={word} className="flex items-center gap-1.5 text-12">
            <Dot tone={tone} /> {word}
          </span>
        ))}
      </Line>
      <Line>
        <Kbd>Ctrl+K</Kbd>
        <Kbd>Alt+Z</Kbd>
        <Kbd>Esc</Kbd>
        <Button size="sm" title="Beautify SQL (Ctrl+I)">
          Has a tooltip
        </Button>
      </Line>
    </Card>
  )
}

/**
 * `sidebarRowClass` gives class text and not a component, so a forced state is added behind it
 * with a space between. Only the "orders" row passes true, and it has the filled star to go with
 * it. `ml-auto` pushes the count of the last row to the right edge.
 */
function SidebarRows() {
  return (
    <Card title="Sidebar rows">
      <div className="rounded-md bg-window p-2">
        <button className={sidebarRowClass(false)}>
          <Table2 /> carts
        </button>
        <button className={`${sidebarRowClass(false)} is-hover`}>
          <Star /> categories
        </button>
        <button className={sidebarRowClass(true)}>
          <Star className="fill-current" /> orders
        </button>
        <button className={`${sidebarRowClass(false)} is-focus`}>
          <Eye /> active_customers
        </button>
        <button className={sidebarRowClass(false)}>
          <ChevronRight className="size-3" /> <Folder /> Functions
          <span className="ml-auto text-12 text-fg-3 tabular-nums">14</span>
        </button>
      </div>
    </Card>
  )
}

/**
 * Built once when the module loads, so the table gets the same array on each draw. The number in
 * the index name makes it unique, which `rowKey` needs. Row 4, for example, belongs to
 * events_2026_03 (4 % 3 = 1), has 148 MB (4 * 37) and 0 scans (4 % 4), while row 3 has no size, as
 * 3 % 7 is 3. The `!` holds because `index % 3` is 0, 1 or 2.
 */
const indexes = Array.from({ length: 5000 }, (_, index) => ({
  table: ['orders', 'events_2026_03', 'customers'][index % 3]!,
  index: `orders_currency_idx_${index}`,
  megabytes: index % 7 === 3 ? null : (index * 37) % 900,
  scans: index % 4,
}))

/**
 * A whole view in small: toolbar, tiles, table and footer. The table reports a chosen row through
 * `onSelect`, and the number comes back to it as `selectedIndex`. The tiles and the footer are
 * fixed text, not sums over the rows.
 */
function FullPageView() {
  // Counts from 0, so the second row is chosen at first. The row headers that the test reads count
  // from 1.
  const [selected, setSelected] = useState<number | null>(1)
  // The fixed height together with `overflow-hidden` keeps the 5,000 rows from stretching the
  // page, so the table has to scroll inside what the other parts leave it.
  return (
    <section className="flex h-105 flex-col overflow-hidden rounded-lg bg-background ring-1 ring-line-soft">
      <ViewToolbar>
        <ViewTitle title="Health" meta="checked 12 s ago" />
        <IconButton label="Check again" variant="plain" className="ml-auto">
          <RefreshCw />
        </IconButton>
      </ViewToolbar>
      <div className="px-4 pt-3 pb-1">
        <div className="mb-2 grid grid-cols-4 gap-2">
          <StatTile label="Connections" value="42" hint="of 200" />
          <StatTile label="Cache hits" value="99.2%" hint="last hour" />
          <StatTile label="Longest query" value="3.4 s" hint="app_rw" />
          <StatTile label="Database size" value="18.6 GB" hint="+0.4 this week" />
        </div>
        <SectionHeading
          action={
            <Button size="sm" variant="ghost">
              Copy as SQL
            </Button>
          }
        >
          Unused indexes
        </SectionHeading>
      </div>
      <DataTable
        ariaLabel="Unused indexes"
        className="border-t border-line"
        rows={indexes}
        rowKey={(row) => row.index}
        selectedIndex={selected}
        onSelect={(_, index) => setSelected(index)}
        onActivate={(row) => console.log('activated', row)}
        columns={[
          { key: 'table', label: 'table', width: 190, render: (row) => row.table },
          { key: 'index', label: 'index', width: 260, render: (row) => row.index },
          {
            key: 'size',
            label: 'size',
            width: 96,
            align: 'right',
            // Compares with null and not for a falsy value, because 0 is a size as well: row 0
            // reads "0 MB", while row 3 gets an empty cell instead of "null MB".
            render: (row) => (row.megabytes === null ? null : `${row.megabytes} MB`),
          },
          { key: 'scans', label: 'scans', align: 'right', render: (row) => row.scans },
          { key: 'advice', label: 'advice', sans: true, render: () => 'Drop it to write faster' },
        ]}
      />
      <ViewFooter>5,000 indexes, 259 MB could be freed</ViewFooter>
    </section>
  )
}
