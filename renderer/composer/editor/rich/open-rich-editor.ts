/*
 * Opens a ProseMirror view where a textarea stood and keeps it in step with the composer in both
 * directions. Keys, pastes and edits in the view go out through `emit`; a changed document is
 * reported from `dispatchTransaction`. New arguments come in through `change`, which may swap or
 * rewrite the editor state with `updateState`, a path that reports nothing. The closures share the
 * mutable `args`, the view and a map of the states in which other conversations were left.
 */
import { dropCursor } from 'prosemirror-dropcursor'
import { closeHistory, history, redoDepth, undoDepth } from 'prosemirror-history'
import { EditorState, Selection, TextSelection, type Transaction } from 'prosemirror-state'
import { EditorView } from 'prosemirror-view'
import type { Attached } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'
import { inlineChipNodeView } from '../document/chip-view.ts'
import { chipNodes, isInlineChipNode } from '../document/chips.ts'
import { composerEditorProps } from '../document/editor-props.ts'
import { chipsOnlyIn, skillHintPlugin } from '../document/inline-chips.ts'
import { docFromPlainText, isPlaceholderDoc } from '../document/plain-text.ts'
import { ComposerSchema, chipNodeFromSpec } from '../document/schema.ts'
import { guardScrolling } from '../document/scroll-guard.ts'
import { positionAt, serializeComposerDoc } from '../document/serialize.ts'
import { EditorPortEvent, registerEditorHandle } from '../handle.ts'
import { codeAndBashPlugin } from '../highlight/code-and-bash.ts'
import { readComposerKey } from '../keys.ts'
import { watchInlinePaste } from '../paste/inline-paste.ts'
import { collapseSelectionOnEmptyDoc, lineBreaks, trailingParagraph, undoStops } from './after-changes.ts'
import { clearForComposition } from './around-chips.ts'
import { showDictated } from './dictated-text.ts'
import { markdownInputRules } from './input-rules.ts'
import { composerEditorKeymap } from './key-map.ts'
import { cleanPasted, paste } from './paste.ts'
import { restoreChips, rewrite } from './rewrite.ts'
import type { RichEditorPortArgs } from './rich-editor.tsx'
import { typedEmphasisPlugin } from './typed-emphasis.ts'
import './rich-editor.css'

/**
 * ProseMirror offers a key to the plugins in this order until one returns true, so an earlier one
 * can keep it from a later one. The view's own handlers come first, so `pressKey` sees a key
 * before the keymaps do.
 */
const plugins = [
  lineBreaks,
  trailingParagraph,
  collapseSelectionOnEmptyDoc,
  history({ depth: 500 }),
  undoStops,
  dropCursor({ width: 2, color: 'currentColor' }),
  skillHintPlugin,
  codeAndBashPlugin,
  typedEmphasisPlugin,
  ...composerEditorKeymap,
  markdownInputRules,
]

/** So many conversations keep their caret and what can be undone in them. */
const MOST_LEFT = 20

/** Goes on where a plain field was: with its text, its selection and the focus. */
export function openRichEditor(
  host: HTMLElement,
  field: HTMLTextAreaElement,
  first: RichEditorPortArgs,
  emit: (event: EditorPortEvent) => void,
): Attached<RichEditorPortArgs> {
  let args = first
  const gone = new AbortController()
  const { attributes, handleDOMEvents, ...props } = composerEditorProps(args.ariaLabel)

  // `scrolling` and `isInlinePaste` get their values below, since both need the view's DOM.
  // Callbacks for later events may name them, but `attributes` and `decorations` already run in
  // this constructor and must not.
  const view: EditorView = new EditorView(host, {
    ...props,
    state: stateOf(field, args.chips),
    attributes: ({ doc }) => ({
      ...attributes,
      dir: 'auto',
      'data-testid': args.testId,
      'data-vx-editor': 'rich',
      ...(isPlaceholderDoc(doc) && { 'data-placeholder': args.placeholder }),
    }),
    decorations: (state) => showDictated(state, args.dictated),
    nodeViews: Object.fromEntries(Object.keys(chipNodes).map((type) => [type, inlineChipNodeView])),
    handleScrollToSelection: () => scrolling.handleScrollToSelection(view),
    transformPasted: cleanPasted,
    handleDOMEvents: {
      ...handleDOMEvents,
      keydown: (_, event) => pressKey(event),
      compositionstart: () => clearForComposition(view),
      // Whoever gives it the focus, one writes on where one was.
      focus: () => view.focus(),
      paste(_, event) {
        if (view.composing || !paste(view, event, isInlinePaste(), emit)) return false
        event.preventDefault()
        return true
      },
    },
    dispatchTransaction(tr) {
      const { doc: before } = view.state
      view.updateState(view.state.apply(tr))
      const { doc } = view.state
      // When neither the transaction nor a plugin changed the document, it is still the same
      // object, so moving the caret reports nothing. Otherwise removed chips go out first, then
      // added ones, then the prompt.
      if (doc === before) return
      for (const { attrs } of chipsOnlyIn(before, doc)) emit(EditorPortEvent.RemovedChip({ id: attrs.id }))
      for (const { attrs } of chipsOnlyIn(doc, before))
        if (attrs.chip) emit(EditorPortEvent.AddedChip({ chip: attrs.chip }))
      emit(EditorPortEvent.UpdatedPrompt({ value: serializeComposerDoc(doc) }))
    },
  })
  const surface = view.dom
  const scrolling = guardScrolling(surface)
  const isInlinePaste = watchInlinePaste(surface, gone.signal)

  /** True for keys that the editor has nothing to do with. */
  function pressKey(event: KeyboardEvent): boolean {
    // With a bare caret, Ctrl+B ends here without being prevented, so the page can have it. With a
    // selected range it goes on to the keymap and toggles bold.
    const { doc, selection } = view.state
    const { $from, empty, from, to } = selection
    const atEdge = empty && (from <= Selection.atStart(doc).from || to >= Selection.atEnd(doc).to)
    const meant = readComposerKey(event, args.keys, { atEdge, inCode: $from.parent.type.spec.code === true })
    if (meant) {
      event.preventDefault()
      emit(meant)
      return true
    }
    // These mean something to the page; the editor would swallow them, even when it has no use for them.
    return event.key === 'Escape' || (empty && (event.metaKey || event.ctrlKey) && /^[bi]$/i.test(typedKey(event)))
  }

  /** A change that an undo takes back alone. */
  const edit = (tr: Transaction) => {
    // Closing the history first keeps the change out of the step that was being typed. The second,
    // empty transaction closes it again, so that the next letters don't join the change.
    view.dispatch(closeHistory(tr).scrollIntoView())
    view.dispatch(closeHistory(view.state.tr))
  }

  /** How other conversations were left, the last one at the end. */
  const left = new Map<string, EditorState>()

  /** Without telling the composer what it knows. */
  const write = ({ chat, prompt, chips }: RichEditorPortArgs) => {
    const { state } = view
    if (prompt === serializeComposerDoc(state.doc)) return
    const known = left.get(chat.id)
    const isAsLeft = known !== undefined && prompt === serializeComposerDoc(known.doc)
    // Text that was already edited is rewritten by a transaction, which undo can take back. An
    // untouched editor gets a whole state instead: the one it was left in, with caret and history,
    // if its text still equals the prompt, else a new one.
    if (!isUntouched(state)) view.updateState(state.apply(rewrite(state, prompt, chips)))
    else view.updateState(isAsLeft ? known : begin(prompt, chips))
  }

  /** What was written in one conversation can't be undone into another. */
  const changeChat = (next: RichEditorPortArgs, before: RichEditorPortArgs) => {
    // A Map keeps the order of insertion, and setting an existing key wouldn't move it. Deleting
    // first puts this conversation at the end, so the first key is the one left longest ago, and a
    // 21st entry pushes it out.
    left.delete(before.chat.id)
    left.set(before.chat.id, view.state)
    if (left.size > MOST_LEFT) left.delete(left.keys().next().value!)
    // The blank state has no history, so `write` takes its branch for an untouched editor and can
    // bring back the state that was left.
    view.updateState(begin('', []))
    write(next)
  }

  // Programs fill it like a plain field.
  Object.defineProperty(surface, 'value', {
    get: () => serializeComposerDoc(view.state.doc),
    // Goes through `dispatch`, so unlike `write` it is reported to the composer.
    set: (prompt: string) => view.dispatch(rewrite(view.state, prompt)),
  })

  const surroundings = host.closest<HTMLElement>('.vx-composer-main')
  const pressBeside = (event: MouseEvent) => {
    // Only a press on the surroundings themselves counts, not on something within them. Without
    // `preventDefault` the browser could take the focus away again.
    if (event.target !== surroundings || event.button !== 0) return
    event.preventDefault()
    const { doc, tr } = view.state
    view.dispatch(tr.setSelection(Selection.atEnd(doc)))
    view.focus()
  }
  surroundings?.addEventListener('mousedown', pressBeside, { signal: gone.signal })

  const unregister = registerEditorHandle(args.testId, {
    focus: () => view.focus(),
    insertChip(chip, from, to) {
      const { doc, tr } = view.state
      const content = [chipNodeFromSpec(chip), ComposerSchema.text(' ')]
      // `from` and `to` count in the serialized prompt, not in the document, so both are
      // translated before the range is replaced.
      edit(tr.replaceWith(positionAt(doc, from), positionAt(doc, to), content))
      view.focus()
    },
    removeChip(id) {
      const { doc, tr } = view.state
      doc.descendants((node, position) => {
        if (node.attrs.id === id) tr.delete(position, position + node.nodeSize)
      })
      if (tr.docChanged) edit(tr)
    },
    getTriggerAnchorRect() {
      const { left, top, bottom } = view.coordsAtPos(view.state.selection.from)
      return new DOMRect(left, top, 1, bottom - top)
    },
  })

  if (field === document.activeElement) view.focus()
  surface.scrollTop = field.scrollTop
  delete field.dataset.testid

  return {
    change(next, before) {
      // This comes first, since the state changes below make the view compute its attributes and
      // decorations again from `args`.
      args = next
      if (next.chat.gen !== before.chat.gen) changeChat(next, before)
      else if (next.promptSyncVersion !== before.promptSyncVersion) write(next)
      // Neither value is part of the editor state, so setting empty props is what makes the view
      // read them again.
      if (next.dictated !== before.dictated || next.placeholder !== before.placeholder) view.setProps({})
      // The last word reads like the start of a mention, but is one already.
      const last = view.state.doc.lastChild?.lastChild
      if (next.keys.popover && last && isInlineChipNode(last)) emit(EditorPortEvent.PressedEscape())
    },
    detach() {
      gone.abort()
      unregister()
      scrolling.dispose()
      view.destroy()
    },
  }
}

/** Nothing was written yet, so there is nothing to go back to. */
const isUntouched = (state: EditorState) => isPlaceholderDoc(state.doc) && undoDepth(state) + redoDepth(state) === 0

function begin(prompt: string, chips: RichEditorPortArgs['chips']): EditorState {
  const state = EditorState.create({ schema: ComposerSchema, plugins })
  // Kept out of the history, so an undo can't take away the prompt a conversation began with.
  return prompt ? state.apply(rewrite(state, prompt, chips).setMeta('addToHistory', false)) : state
}

function stateOf({ value, selectionStart, selectionEnd }: HTMLTextAreaElement, chips: RichEditorPortArgs['chips']) {
  const state = EditorState.create({ doc: docFromPlainText(value), plugins })
  const tr = restoreChips(state.tr, chips).setMeta('addToHistory', false)
  // Measured in the document that has its chips already, because making a chip of a name moves the
  // positions behind it.
  const [from, to] = [positionAt(tr.doc, selectionStart), positionAt(tr.doc, selectionEnd)]
  return state.apply(tr.setSelection(TextSelection.create(tr.doc, from, to)))
}
