import { personal } from '../../base/person.ts'

/** What can be read of a PDF without looking at it. */
export interface PdfText {
  readonly text: string
  /** There was more. */
  readonly truncated: boolean
  readonly pageCount: number
  readonly likelyVisualOrScanned: boolean
}

/** Fails for what is no PDF, and for an encrypted one. */
export type ReadPdf = (pdf: Uint8Array, limits: { maxPages: number; maxChars: number }) => Promise<PdfText>

const readPart = { maxPages: 50, maxChars: 60_000 }
/** As many as go with one prompt. */
const keptTexts = 20

/** Reads each PDF once, though the page asks for it when it is attached, and the agent when it is sent. */
export class AttachedPdfs {
  readonly #readPdf: ReadPdf
  readonly #texts = personal(() => new Map<string, Promise<PdfText>>())

  constructor(readPdf: ReadPdf) {
    this.#readPdf = readPdf
  }

  async read(pdf: Uint8Array<ArrayBuffer>): Promise<PdfText> {
    const texts = this.#texts()
    const digest = Buffer.from(await crypto.subtle.digest('SHA-256', pdf)).toString('base64')
    const text = texts.get(digest) ?? this.#readPdf(pdf, readPart)
    texts.delete(digest)
    texts.set(digest, text) // the newest stands last
    if (texts.size > keptTexts) texts.delete(texts.keys().next().value!)
    text.catch(() => texts.delete(digest)) // what took too long may be quicker the next time
    return text
  }
}
