import { addressIn } from '#platform/page/index.ts'

const CODE_OMITTED = 'Code block omitted.'

/** What is left of a markdown text when somebody reads it out. */
export function speakableText(markdown: string): string {
  return (
    markdown
      .replace(/```.*?```/gs, ` ${CODE_OMITTED} `)
      .replace(/```.*/s, '')
      .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
      .split(/(?<![a-zA-Z\d/=])(?=https?:\/\/)/)
      .map((part) => (/^https?:\/\//.test(part) ? `link${part.slice(markedAddress(part).length)}` : part))
      .join('')
      // The line below the heads of a table.
      .replace(/^[ \t]*\|?(?:[ \t]*:?-+:?[ \t]*\|)+(?:[ \t]*:?-+:?)?[ \t]*$/gm, '')
      .replace(/^ {0,3}#{1,6} +|^ {0,3}> ?/gm, '')
      .replace(/^[ \t]*(?:[-*•]|\d+\.)[ \t]+/gm, '')
      .replace(/(?<!\w)(`|\*\*|__|\*|~~)(?=\S)(.+?)\1/g, '$2')
      .replace(/^[ \t]*[-*_]{3,}[ \t]*$/gm, ' ')
      .replace(/[|\s]+/g, ' ')
      .trim()
  )
}

/** Underscores behind it are marks. */
const markedAddress = (text: string) => addressIn(text).replace(/_+$/, '')

/** Ends with a full stop that doesn't end a sentence. The last one numbers the items of a list. */
const goesOn = /(?:^|\s)(?:e\.g|i\.e|vs|mrs?|ms|dr|prof|jr|sr|st|no|fig|eq|v\d+)\.$|(?:^|\n)[ \t]*\d+\.$/i
/** In characters. What is shorter is spoken with the next sentence. */
const SHORTEST = 12
const SHORTEST_CALL = 4

interface Split {
  readonly sentences: readonly string[]
  /** Perhaps only the beginning of a sentence; empty when the text is whole. */
  readonly rest: string
}

function splitSentences(text: string, isWhole: boolean): Split {
  const sentences: string[] = []
  let start = 0
  const take = (end: number, shortest = 1) => {
    const sentence = speakableText(text.slice(start, end))
    if (sentence.length < shortest) return false
    sentences.push(sentence)
    return true
  }
  // Chinese and Japanese sentences have no space between them.
  for (const { 0: mark, index } of text.matchAll(/\n\n[\n ]*|[.!?؟।](?=\s)|[。！？]/g)) {
    if (index < start) continue
    if (mark.startsWith('\n')) {
      take(index)
      start = index + mark.length
    } else if (!(mark === '.' && goesOn.test(text.slice(start, index + 1)))) {
      if (take(index + 1, mark === '.' ? SHORTEST : SHORTEST_CALL)) start = index + 1
    }
  }
  if (!isWhole) return { sentences, rest: text.slice(start) }
  take(text.length)
  return { sentences, rest: '' }
}

/** Cuts answers into sentences while they are being written, and gives each sentence once. */
export class SpeakableStreamChunker {
  #id = ''
  #readLength = 0
  /** What has been read and not been given yet. */
  #pending = ''
  #isInCode = false

  /** `text` is all that there is of the answer so far. */
  read(id: string, text: string, isWhole: boolean): string[] {
    if (id !== this.#id || text.length < this.#readLength) {
      this.#id = id
      this.#readLength = 0
      this.#pending = ''
      this.#isInCode = false
    }
    this.#pending += text.slice(this.#readLength)
    this.#readLength = text.length
    const given: string[] = []
    const fence = '```'
    for (let at = this.#pending.indexOf(fence); at >= 0; at = this.#pending.indexOf(fence)) {
      if (!this.#isInCode) given.push(...splitSentences(this.#pending.slice(0, at), true).sentences, CODE_OMITTED)
      this.#isInCode = !this.#isInCode
      this.#pending = this.#pending.slice(at + fence.length)
    }
    if (this.#isInCode) return given
    // The last one or two may be the beginning of a fence.
    const held = isWhole ? '' : this.#pending.match(/`{0,2}$/)![0]
    const { rest, sentences } = splitSentences(this.#pending.slice(0, this.#pending.length - held.length), isWhole)
    this.#pending = rest + held
    return [...given, ...sentences]
  }
}
