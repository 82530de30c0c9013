import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** What somebody has written on the page, and two corners of its box. */
export interface FilledIn {
  /** By which the page's tree names it. */
  readonly id: string
  readonly text: string
  readonly box: readonly number[]
}

/** What people have written into the fields of a page, ticked, and put on it as text boxes. Passwords aren't read. */
export async function readFilledIn(page: PDFPageProxy): Promise<FilledIn[]> {
  try {
    const annotations: readonly JsonRecord[] = await page.getAnnotations()
    return annotations.flatMap((annotation) => {
      const text = writtenIn(annotation)?.replace(/\r\n?/g, '\n').trim()
      const { id, rect } = annotation
      return text && Array.isArray(rect) ? [{ id: String(id), text, box: rect.map(Number) }] : []
    })
  } catch (error) {
    logNonFatalError('pdfReader', error, 'read-fields')
    return []
  }
}

function writtenIn(annotation: JsonRecord): string | undefined {
  const { buttonValue, exportValue, fieldType, fieldValue: value, options } = annotation
  if (annotation.subtype === 'FreeText') return textOf(recordOf(annotation.contentsObj)?.str)
  if (annotation.hidden || annotation.password) return
  if (fieldType === 'Tx') return textOf(value)
  if (fieldType === 'Btn') return value && value === (exportValue ?? buttonValue) ? '[x]' : undefined
  if (fieldType !== 'Ch') return
  const shown = new Map(
    (Array.isArray(options) ? options : []).map((option) => [option.exportValue, option.displayValue]),
  )
  return [value]
    .flat()
    .map((chosen) => shown.get(chosen) ?? chosen)
    .join(', ')
}
