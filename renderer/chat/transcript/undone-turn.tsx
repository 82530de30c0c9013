/*
 * Shows that a turn was undone, which files were left alone because they may be the person's own,
 * and what couldn't be undone. Clicks become messages to `update`, which changes only whether the
 * whole list is shown; keeping a file, undoing the rest and putting back go out as events for the
 * owner to carry out. The list shrinks when the owner passes an `undone` with more kept files.
 * Both `update` and `view` derive the remaining files in the same way, so that positions and focus
 * agree.
 */
import { component, focus, set, tagged } from '#platform/page/index.ts'
import type { LeftByUndo, Undone } from '../../app/model/transcript.ts'
import { notUndone } from '../../app/update/events/follow-revert.ts'
import { namesApart } from '../../base/file-names.ts'
import { MOST_NAMED } from '../../base/one-line.ts'
import { Icon } from '../../ui/icons/icon.tsx'

interface UndoneTurnShape {
  props: {
    readonly undone: Undone
    readonly left: LeftByUndo | null
    /** The cloud can't forget a turn: only the files are as before. */
    readonly keepsWords: boolean
  }
  /**
   * Nothing sets this back to false: once unfolded, the list stays so for as long as the component
   * lives.
   */
  model: { readonly showsAll: boolean }
  /**
   * Messages stay inside the component, while events reach the owner as callbacks such as
   * `onKeptFile`.
   */
  messages: { ClickedMore: {}; ClickedKeep: { path: string }; ClickedRest: {}; ClickedPutBack: {} }
  events: { KeptFile: { path: string }; UndidRest: {}; PutBack: {} }
}
const Msg = tagged<UndoneTurnShape['messages']>()
const Event = tagged<UndoneTurnShape['events']>()

/** Stands behind what is left of a turn that was taken back, until something else is said. */
export const UndoneTurn = component<UndoneTurnShape>('UndoneTurn', {
  init: () => ({ showsAll: false }),
  update: {
    // The file at this index is the first one that was folded away. It exists, since the button is
    // drawn only when there are more files than `MOST_NAMED`.
    ClickedMore: (model, _, { undone }) => [set(model, { showsAll: true }), focus(filesLeft(undone)[MOST_NAMED]!)],
    // The next name gets the focus, so that one can go on with the same key.
    ClickedKeep: (model, { path }, { undone }) => {
      const files = filesLeft(undone)
      const place = files.indexOf(path)
      // `files` still holds the kept path here. Of a, b, c, keeping b focuses c, keeping c focuses
      // b, and keeping the only one left focuses the put-back button. In a folded list the next
      // file may not be drawn yet, but it moves up into view as the kept one leaves.
      return [model, Event.KeptFile({ path }), focus(files[place + 1] ?? files[place - 1] ?? PUT_BACK)]
    },
    ClickedRest: (model) => [model, Event.UndidRest()],
    ClickedPutBack: (model) => [model, Event.PutBack()],
  },
  view: ({ model, props: { undone, left, keepsWords }, ref, send }) => {
    const files = filesLeft(undone)
    // Names are made from all files, not just those shown, so a label doesn't change when the list
    // unfolds. `shown` is the beginning of the same list, which is why one index fits both.
    const names = namesApart(files)
    const shown = model.showsAll ? files : files.slice(0, MOST_NAMED)
    return (
      <div data-slot="undone-turn" data-testid="app-undone-turn" title={files.length > 0 ? WHAT_COMES : undefined}>
        <span>{whatIsUndone(files, keepsWords)}</span>
        {files.length > 0 && (
          <ul data-slot="undone-turn-files" data-all={model.showsAll ? '' : undefined}>
            {shown.map((path, index) => (
              <li key={path} title={path}>
                <span>{names[index]}</span>
                <button
                  type="button"
                  aria-label={`Keep ${names[index]} as it is`}
                  title={`Keep ${names[index]} as it is`}
                  ref={ref(path)}
                  onClick={() => send(Msg.ClickedKeep({ path }))}
                >
                  <Icon name="x" size={14} />
                </button>
              </li>
            ))}
            {files.length > shown.length && (
              <li>
                <button type="button" data-slot="undone-turn-action" onClick={() => send(Msg.ClickedMore())}>
                  and {files.length - shown.length} more
                </button>
              </li>
            )}
          </ul>
        )}
        <div>
          {files.length > 0 && (
            <button type="button" data-slot="undone-turn-action" onClick={() => send(Msg.ClickedRest())}>
              Undo these, too
            </button>
          )}
          <button
            type="button"
            data-slot="undone-turn-put-back"
            ref={ref(PUT_BACK)}
            onClick={() => send(Msg.ClickedPutBack())}
          >
            Put back
          </button>
        </div>
        {left && (
          <p data-slot="undone-turn-left" title={[...left.files, ...left.commands].join('\n')}>
            {notUndone(left.files, left.commands)}
          </p>
        )}
      </div>
    )
  },
})

/**
 * Shares the refs with the file paths, so it must not equal one of them.
 */
const PUT_BACK = 'put-back'
/**
 * Given as the title only while files are left.
 */
const WHAT_COMES =
  'They stay as they are. When you go on, what they held before the turn comes beside them, as “draft (before).md”, unless git has it.'

/**
 * Keeps the order of `unclearFiles`, on which the folding and the choice of the next focus rely.
 */
const filesLeft = ({ keptFiles, unclearFiles }: Undone) => unclearFiles.filter((path) => !keptFiles.includes(path))

/** `filesLeft` are named behind it. */
export function whatIsUndone(filesLeft: readonly string[], keepsWords: boolean): string {
  // With words kept and a file left this gives "Files are as before this turn, except what may be
  // yours:". The colon leads over to the list, so it appears only when there is one.
  const words = keepsWords ? 'Files are as before this turn' : 'Turn undone'
  return filesLeft.length > 0 ? `${words}, except what may be yours:` : words
}
