/*
 * Draws the bar above a diff: totals, the find button and a menu of view options. It keeps no
 * state of its own. The menu is built from the panel's model and props, and each pick is turned
 * into a message by `optionMessage`, whose cases must match the `value` of the options in
 * `viewOptions`.
 */
import type { DiffFile } from '../../session/workspace.ts'
import { DiffCounts } from '../../ui/code/diff-parts.tsx'
import { type MenuItemSpec, overflowMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { isTestPath } from './file-purpose.ts'
import { type DiffPanelShape, Msg, type Send } from './shape.ts'

export interface DiffControlsProps {
  /** Those that are shown. */
  readonly files: readonly DiffFile[]
  /**
   * Holds the layout, the hidden tests, the collapsed paths and whether find is open.
   */
  readonly model: DiffPanelShape['model']
  /**
   * Its `files` are all files of the diff, while `files` above can be fewer.
   */
  readonly props: DiffPanelShape['props']
  readonly send: Send
}

/** How much has changed, and how it is shown. */
export const DiffControls = ({ files, model, props, send }: DiffControlsProps) => (
  <div class="vx-diff-controls">
    {files.length > 0 && (
      <span class="vx-diff-totals" data-testid="diff-totals">
        {files.length} {files.length === 1 ? 'file' : 'files'}
        <DiffCounts
          additions={files.reduce((sum, { additions }) => sum + additions, 0)}
          deletions={files.reduce((sum, { deletions }) => sum + deletions, 0)}
        />
      </span>
    )}
    <Button
      className="vx-diff-ctrl-icon-btn"
      color="secondary"
      variant="ghost"
      size="xs"
      uniform
      selected={model.findOpen}
      testId="diff-find-trigger"
      attrs={{ 'aria-label': 'Find', 'aria-pressed': model.findOpen }}
      onClick={() => send(model.findOpen ? Msg.ClosedFind() : Msg.OpenedFind())}
    >
      <Icon name="search" />
    </Button>
    {overflowMenu({
      key: 'diff-more',
      label: 'View options',
      align: 'end',
      testId: 'diff-more',
      items: viewOptions(files, model, props),
      // The shown files go along because collapsing needs their paths.
      onPick: (option) => send(optionMessage(option, files)),
    })}
  </div>
)

/**
 * Gives the menu's entries with their present state. When the props don't say, whitespace counts
 * as shown and its entry is offered.
 */
function viewOptions(
  files: readonly DiffFile[],
  { layout, hideTests, collapsedPaths }: DiffPanelShape['model'],
  { files: all, ignoreWhitespace = false, whitespaceToggle = true }: DiffPanelShape['props'],
): readonly MenuItemSpec[] {
  // Counted among all files, not the shown ones. Otherwise the number would vanish as soon as the
  // tests are hidden.
  const tests = all.filter(({ path }) => isTestPath(path)).length
  // An entry that doesn't apply is `false` and is filtered out at the end. Collapsing is offered
  // only from two shown files on.
  const options: (MenuItemSpec | false)[] = [
    { value: 'layout', label: 'Split', checked: layout === 'split', testId: 'diff-layout-toggle' },
    whitespaceToggle && {
      value: 'whitespace',
      label: 'Hide whitespace',
      checked: ignoreWhitespace,
      testId: 'diff-whitespace-toggle',
    },
    {
      value: 'tests',
      label: 'Hide tests',
      checked: hideTests,
      detail: tests > 0 ? String(tests) : undefined,
      testId: 'diff-hide-tests-toggle',
    },
    files.length > 1 && {
      value: 'collapse',
      label: isAllCollapsed(pathsOf(files), collapsedPaths) ? 'Expand all' : 'Collapse all',
      testId: 'diff-collapse-all',
    },
  ]
  return options.filter((option) => option !== false)
}

/**
 * Turns the picked `value` into a message.
 */
function optionMessage(option: string, files: readonly DiffFile[]) {
  switch (option) {
    case 'layout':
      return Msg.ToggledLayout()
    case 'whitespace':
      return Msg.ToggledWhitespace()
    case 'tests':
      return Msg.ToggledHideTests()
    // Stands for 'collapse'. A new option needs a case of its own, or picking it would collapse or
    // expand the files.
    default:
      return Msg.ToggledAllCollapse({ allPaths: pathsOf(files) })
  }
}

const pathsOf = (files: readonly DiffFile[]) => files.map(({ path }) => path)

/**
 * Without paths the answer is false, although `every` alone would say true. Collapsed paths that
 * aren't in the list don't matter: `a` and `b` are all collapsed when `a`, `b` and `c` are, but
 * not when only `a` is.
 */
export const isAllCollapsed = (paths: readonly string[], collapsed: readonly string[]) =>
  paths.length > 0 && paths.every((path) => collapsed.includes(path))
