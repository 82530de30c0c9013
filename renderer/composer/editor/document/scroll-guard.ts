import type { EditorView } from 'prosemirror-view'

/** A little more than the surface may be a rounding error. */
const OVERFLOW_PX = 2
/** So much before the caret tells whether a suggestion is being typed. */
const TRIGGER_CHARS = 64

export interface ScrollGuard {
  /** True when the editor must not scroll to its selection. */
  handleScrollToSelection(view: EditorView): boolean
  dispose(): void
}

/** Keeps the page still while one types in an editor that is all in sight: scrolling could only move it. */
export function guardScrolling(surface: HTMLElement): ScrollGuard {
  let isInView = false
  const seen = new IntersectionObserver(
    (entries) => {
      isInView = (entries.at(-1)?.intersectionRatio ?? 0) >= 0.99
    },
    { threshold: [0, 0.99, 1] },
  )
  seen.observe(surface)
  return {
    handleScrollToSelection({ state: { selection } }) {
      const { parent, parentOffset } = selection.$head
      const before = parent.textBetween(Math.max(0, parentOffset - TRIGGER_CHARS), parentOffset, '\0', '\0')
      // A popover is about to open at the caret.
      if (parent.type.spec.code || /(?:^|\s)[@/#]/.test(before)) return false
      return isInView && surface.scrollHeight <= surface.clientHeight + OVERFLOW_PX
    },
    dispose: () => seen.disconnect(),
  }
}
