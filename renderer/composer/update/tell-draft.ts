import type { Fresh } from '#platform/page/index.ts'
import { draftOf, type OpenDraft } from '../../session/drafts.ts'
import {
  type ComposerHandlers,
  type ComposerMessages,
  type ComposerModel,
  type ComposerNext,
  type ComposerProps,
  Event,
} from '../model.ts'

type Table = ComposerHandlers<ComposerMessages>
type Handle = (model: ComposerModel, payload: never, props: ComposerProps, fresh: Fresh) => ComposerNext

/** The page keeps what is written, so it hears of every change of the draft, whatever has made it. */
export function tellDraft(handlers: Table): Table {
  const telling = Object.entries<Handle>(handlers).map(([tag, handle]): [string, Handle] => [
    tag,
    (model, ...told) => withNews(model, handle(model, ...told)),
  ])
  // Each under its old tag.
  return Object.fromEntries(telling) as unknown as Table
}

function withNews(before: ComposerModel, next: ComposerNext): ComposerNext {
  const [model, ...requests] = isStep(next) ? next : [next]
  if (!parts.some((part) => model[part] !== before[part])) return next
  const { chat, editing, found } = model
  const news = Event.ChangedDraft({ draft: { ...draftOf(model), editing }, chatGen: chat.gen, found })
  // What is sent or saved is known before the draft is empty, or for a moment it would be kept nowhere.
  const place = requests.findIndex((request) => request && '_tag' in request && takes.includes(request._tag)) + 1
  return [model, ...requests.toSpliced(place, 0, news)]
}

const isStep = (next: ComposerNext): next is Exclude<ComposerNext, ComposerModel> => Array.isArray(next)

const parts: readonly (keyof OpenDraft | 'found')[] = [
  'prompt',
  'chips',
  'attachments',
  'fileAttachments',
  'editing',
  'found',
]
const takes: readonly string[] = ['Submitted', 'SavedQueuedEdit']
