import {
  baseKeymap,
  chainCommands,
  liftEmptyBlock,
  newlineInCode,
  setBlockType,
  splitBlock,
  toggleMark,
} from 'prosemirror-commands'
import { closeHistory, redo, undo } from 'prosemirror-history'
import { undoInputRule } from 'prosemirror-inputrules'
import { keymap } from 'prosemirror-keymap'
import { liftListItem, splitListItem } from 'prosemirror-schema-list'
import { type Command, type EditorState, Selection, TextSelection, type Transaction } from 'prosemirror-state'
import type { EditorView } from 'prosemirror-view'
import { marksAtCaret } from '../document/editor-props.ts'
import { selectChipBefore } from '../document/inline-chips.ts'
import { ComposerSchema } from '../document/schema.ts'
import { goBeforeFirstChip, stepOverFirstChip } from './around-chips.ts'

const { codeBlock, paragraph, heading, listItem } = ComposerSchema.nodes
const { bold, italic, code } = ComposerSchema.marks

/** A new line behind three backticks begins a block of code, in which signs of markdown mean nothing. */
const enterCodeBlockOnFence: Command = ({ doc, selection, tr }, dispatch) => {
  const { $from, empty } = selection
  const { parent, depth, parentOffset } = $from
  const isAtEnd = empty && depth === 1 && parent.type === paragraph && parentOffset === parent.content.size
  const line = parent.textBetween(0, parentOffset, '', '\0')
  const [fence, language] = (isAtEnd && /^```([\w+-]*)$/.exec(line)) || []
  if (fence === undefined) return false
  // Pasted code is paragraphs, of which such a line may be the end.
  const above = doc.children.slice(0, $from.index(0))
  const fences = above.filter(({ textContent, type }) => type === paragraph && textContent.startsWith('```'))
  if (fences.length % 2 > 0) return false
  const start = $from.start()
  dispatch?.(tr.delete(start, $from.pos).setBlockType(start, start, codeBlock, { language: language || null }))
  return true
}

/** Enter behind a line of three backticks ends it. */
const exitCodeBlockOnClosingFence: Command = ({ selection, tr }, dispatch) => {
  const { $from, empty } = selection
  const isAtEnd = empty && $from.parent.type.spec.code && $from.parentOffset === $from.parent.content.size
  const [fence] = (isAtEnd && /(?:^|\n)```[ \t]*$/.exec($from.parent.textContent)) || []
  if (fence === undefined) return false
  dispatch?.(goOnBehind(tr.delete($from.pos - fence.length, $from.pos), $from.after() - fence.length))
  return true
}

const leaveCode: Command = ({ selection: { $head }, tr }, dispatch) => {
  if (!$head.parent.type.spec.code) return false
  dispatch?.(goOnBehind(tr, $head.after()))
  return true
}

const leaveHeading: Command = ({ selection: { $from, empty }, tr }, dispatch) => {
  const { parent, parentOffset } = $from
  if (!empty || parent.type !== heading || parentOffset < parent.content.size) return false
  dispatch?.(goOnBehind(tr, $from.after()))
  return true
}

/** Puts the caret into an empty paragraph behind a block. */
function goOnBehind(tr: Transaction, end: number): Transaction {
  const next = tr.doc.nodeAt(end)
  if (next?.type !== paragraph || next.childCount > 0) tr.insert(end, paragraph.create())
  return tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView()
}

/** Ends a list behind an empty item. */
const leaveList: Command = (state, dispatch) =>
  liftEmptyBlock(state, dispatch && ((tr) => dispatch(withoutSpareParagraph(tr))))

/** A new paragraph may stand before the one that is always there at the end. One is enough. */
function withoutSpareParagraph(tr: Transaction): Transaction {
  const end = tr.selection.$from.after()
  const next = tr.doc.nodeAt(end)
  return next?.type === paragraph && next.childCount === 0 ? tr.delete(end, end + next.nodeSize) : tr
}

const splitOrNewline: Command = (state, dispatch, view) =>
  chainCommands(
    enterCodeBlockOnFence,
    exitCodeBlockOnClosingFence,
    newlineInCode,
    leaveHeading,
    splitListItem(listItem),
    leaveList,
    splitBlock,
  )(state, dispatch && ((tr) => dispatch(closeHistory(tr))), view)

/** Where a heading or code begins the text, ArrowUp makes room to write something before it. */
const leaveFirstBlockUp: Command = (state, dispatch) => {
  const { doc, selection, tr } = state
  const isFirst = selection.empty && selection.$from.depth === 1 && selection.from === 1
  if (!isFirst || (doc.firstChild?.type === paragraph && !isInInlineCode(state))) return false
  tr.insert(0, paragraph.create())
  dispatch?.(tr.setSelection(TextSelection.create(tr.doc, 1)).scrollIntoView())
  return true
}

/** The same with ArrowDown behind code that ends the text; behind other blocks there is room already. */
const leaveInlineCodeAtEdge: Command = (state, dispatch) => {
  const { doc, selection, tr } = state
  if (!selection.empty || selection.to < Selection.atEnd(doc).to || !isInInlineCode(state)) return false
  dispatch?.(goOnBehind(tr, doc.content.size))
  return true
}

const isInInlineCode = (state: EditorState) => marksAtCaret(state).some(({ type }) => type === code)

/** At the edge of code or struck text, the first arrow leads out of it, the next one on. */
const exitMarkAtBoundary =
  (key: 'left' | 'right'): Command =>
  (state, dispatch, view) => {
    const { $from, empty } = state.selection
    const isForward = (key === 'left') === isRightToLeft(view)
    const beyond = (isForward ? $from.nodeAfter : $from.nodeBefore)?.marks ?? []
    const left = marksAtCaret(state).filter(
      (mark) => ['code', 'strike'].includes(mark.type.name) && !mark.isInSet(beyond),
    )
    if (!empty || left.length === 0) return false
    dispatch?.(left.reduce((tr, mark) => tr.removeStoredMark(mark), state.tr))
    return true
  }

const isRightToLeft = (view?: EditorView) => view !== undefined && getComputedStyle(view.dom).direction === 'rtl'

/** Backspace takes an item with one paragraph out of its list. */
const liftEmptyListItemStart: Command = (state, dispatch) => {
  const { $from, empty } = state.selection
  const isOnlyChild = $from.depth > 1 && $from.node(-1).type === listItem && $from.node(-1).childCount === 1
  if (!empty || $from.parentOffset > 0 || !isOnlyChild) return false
  return liftListItem(listItem)(state, dispatch && ((tr) => dispatch(withoutSpareParagraph(tr))))
}

/** Backspace at their start makes text of code and headings, which could not be left otherwise. */
const makeParagraph: Command = (state, dispatch) => {
  const { $from, empty } = state.selection
  if (!empty || $from.parentOffset > 0) return false
  return setBlockType(paragraph)(state, dispatch && ((tr) => dispatch(withoutSpareParagraph(tr))))
}

/** Keys that change the text, after those that mean something to the composer. */
export const composerEditorKeymap = [
  keymap({
    'Mod-z': undo,
    'Mod-y': redo,
    'Shift-Mod-z': redo,
    'Mod-b': toggleMark(bold),
    'Mod-i': toggleMark(italic),
    Enter: splitOrNewline,
    'Shift-Enter': splitOrNewline,
    'Alt-Enter': splitOrNewline,
    'Mod-Enter': leaveCode,
    ArrowUp: leaveFirstBlockUp,
    ArrowDown: leaveInlineCodeAtEdge,
    ArrowLeft: exitMarkAtBoundary('left'),
    ArrowRight: exitMarkAtBoundary('right'),
    Home: goBeforeFirstChip('move'),
    'Shift-Home': goBeforeFirstChip('select'),
    End: stepOverFirstChip('move'),
    'Shift-End': stepOverFirstChip('select'),
    // What these keys are on a Mac.
    'Meta-ArrowLeft': goBeforeFirstChip('move'),
    'Shift-Meta-ArrowLeft': goBeforeFirstChip('select'),
    'Meta-ArrowRight': stepOverFirstChip('move'),
    'Shift-Meta-ArrowRight': stepOverFirstChip('select'),
    Backspace: chainCommands(undoInputRule, liftEmptyListItemStart, selectChipBefore, makeParagraph),
    'Mod-Backspace': chainCommands(liftEmptyListItemStart, makeParagraph),
  }),
  keymap(baseKeymap),
]
