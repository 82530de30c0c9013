/**
 * Follows a text that comes in pieces, to tell the example of a call from a call. One in a code block is an example if the
 * answer goes on below, since some models write their calls into such blocks. One right behind a backtick always is, and so
 * is one with words on both sides of it on its line: whoever only quotes a page must not do what stands there.
 */
export class CodeBlocks {
  /** With it the open block began, and a line of such signs ends it. */
  #fence = ''
  /** The line that isn't complete yet. */
  #line = ''

  take(text: string): void {
    if (!text.includes('\n')) {
      this.#line += text
      return
    }
    const lines = (this.#line + text).split('\n')
    this.#line = lines.pop()!
    for (const line of lines) this.#fence = fenceAfter(line, this.#fence)
  }

  /** The text ends within a block. */
  get isOpen(): boolean {
    return fenceAfter(this.#line, this.#fence) !== ''
  }

  /** The text ends behind words on the same line. Thoughts are none. */
  get isBehindWords(): boolean {
    return hasWords(this.#line.replace(/^.*<\/think>/, ''))
  }

  /** The text ends within what may become a mark, such as the end of a thought. */
  get isInMark(): boolean {
    return /<[^<>]*$/.test(this.#line)
  }

  /** The text ends with the single backtick that opens code within a line, or with a mark behind it. */
  get isBehindBacktick(): boolean {
    return /(^|[^`])`(\s|<[^<>`]*>|\[\w+\])*$/.test(this.#line) && this.#line.split('`').length % 2 === 0
  }
}

function fenceAfter(line: string, open: string): string {
  const [, fence = '', rest = ''] = /^\s*(`{3,}|~{3,})(.*)$/.exec(line) ?? []
  if (!open) return rest.includes('`') ? '' : fence
  return fence.startsWith(open) && !rest.trim() ? '' : open
}

/** Some models give a call a name behind its arguments. */
const nameOfCall = /^\s*,\s*"(?:id?"?\s*:?\s*"?\w*"?)?/
const marks = /<[^<>]*(?:>|$)|^[ \t]*(?:```|~~~).*$/gm

const hasWords = (text: string): boolean => /[\p{L}\p{N}]/u.test(text.replace(marks, ''))

/** Whether an answer goes on behind a call. The text may have come only in part. */
export const goesOn = (text: string): boolean => hasWords(text.replace(nameOfCall, ''))
