/*
 * Keeps the scroll offset of one file's diff in its own model: the view reports a new offset, the
 * update stores it, and the model hands it back to the view as `scrollTop`.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { FileDiffView } from '../../ui/code/file-diff-view.tsx'
import type { FileDiff } from './file-diffs.ts'

/**
 * Used when the caller passes no `height`; it becomes the viewport height of the diff view.
 */
const HEIGHT_PX = 480

interface ScrollingDiffShape {
  /** A diff that is higher than `height` scrolls inside. */
  props: { file: FileDiff; testId: string; height?: number }
  model: { scrollTop: number }
  messages: { Scrolled: { top: number } }
  events: {}
}
const Msg = tagged<ScrollingDiffShape['messages']>()

/** The changes of one file, however many there are. */
export const ScrollingDiff = component<ScrollingDiffShape>('ScrollingDiff', {
  // A newly made component starts at the top of the diff.
  init: () => ({ scrollTop: 0 }),
  update: { Scrolled: (model, { top }) => set(model, { scrollTop: top }) },
  view: ({ model, props: { file, testId, height = HEIGHT_PX }, send }) => (
    <FileDiffView
      {...file}
      testId={testId}
      scrollTop={model.scrollTop}
      viewportHeight={height}
      onScrolled={(top) => send(Msg.Scrolled({ top }))}
    />
  ),
})
