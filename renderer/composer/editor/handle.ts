import { type Tagged, tagged } from '#platform/page/index.ts'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import type { ComposerKeys } from './keys.ts'

/**
 * What the composer and its editor know of each other. There are two editors, a plain one and a rich one; places in the
 * prompt are offsets in its text, `[from, to)`, for both.
 */

/** What the composer tells its editor at every drawing. */
export interface EditorProps {
  /** The test id of the element in use, and the key under which the editor's handle is found. */
  readonly testId: string
  /** The conversation: each has its own caret, and its own steps to undo. */
  readonly chat: { readonly gen?: number; readonly id: string }
  readonly prompt: string
  /** Grows when the composer itself changes the prompt; what the person types comes from the editor. */
  readonly promptSyncVersion: number
  /** What the prompt refers to. In a prompt that the composer has written, those that it names are chips again. */
  readonly chips: readonly ContextChip[]
  readonly placeholder: string
  readonly ariaLabel: string
  readonly autoFocus: boolean
  /** What has been heard so far, while the person dictates. */
  readonly dictated: string | null
  /** What keys mean besides typing: ask `readComposerKey` first. */
  readonly keys: ComposerKeys
  readonly onEvent: (event: EditorPortEvent) => void
}

/** What an editor tells the composer, which takes it as messages of its own. */
export interface EditorMessages {
  /** The person changed the text. */
  UpdatedPrompt: { value: string }
  /** `otherWay`: into the running turn instead of behind it, or the reverse. */
  RequestedSubmit: { otherWay?: boolean }
  ChoseFiles: { files: readonly File[] }
  /** Too much to stand in the prompt; it becomes a file. Asked to paste it anyway, the editor does so itself. */
  HandledLargePaste: { text: string }
  /** Comes after the new text, which takes older notices away. */
  NoticedHiddenCharsStripped: { count: number }
  /** Also for chips that were cut or typed over. */
  RemovedChip: { id: string }
  /** Also for those that an undo has brought back. */
  AddedChip: { chip: ContextChip }

  MovedMentionHighlight: { delta: 1 | -1 }
  /** Without an index, the highlighted one. */
  PickedMentionIndex: { index?: number }
  SteppedHistory: { direction: 'backward' | 'forward' }
  AcceptedPromptSuggestion: {}
  CycledPromptSuggestion: {}
  StartedEditingLatestQueued: {}
  PressedEscape: {}
}

export type EditorPortEvent = Tagged<EditorMessages>
export const EditorPortEvent = tagged<EditorMessages>()

/** A chip that stands in the text. Which of the optional fields apply depends on the kind of node. */
export interface InlineChipSpec {
  readonly nodeKind: 'mentionChip' | 'skillChip' | 'toolChip' | 'contextChip'
  readonly id: string
  readonly label: string
  readonly chipKind?: string
  readonly refId?: string
  readonly detail?: string
  /** Its text in the prompt, instead of one made from the label. */
  readonly renderedText?: string
  readonly argumentHint?: string
  readonly connectorName?: string
  /** What the composer has for it. */
  readonly chip?: ContextChip
}

/** The editor in use, for those who don't draw it. */
export interface EditorHandle {
  focus(): void
  /** Puts a chip in the place of a part of the text. The composer hears of the new text as if it had been typed. */
  insertChip(chip: InlineChipSpec, from: number, to: number): void
  /** Takes a chip out of the text, if it is there. */
  removeChip(id: string): void
  /** What a popover of suggestions points at: the caret, or the whole field. */
  getTriggerAnchorRect(): DOMRect
}

const handles = new Map<string, EditorHandle>()

/** Call the result when the editor goes away; a newer one under the same key stays. */
export function registerEditorHandle(key: string, handle: EditorHandle): () => void {
  handles.set(key, handle)
  return () => {
    if (handles.get(key) === handle) handles.delete(key)
  }
}

export const getEditorHandle = (key: string): EditorHandle | undefined => handles.get(key)
