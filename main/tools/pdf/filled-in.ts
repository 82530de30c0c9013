import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { FilledIn } from './join-pdf-text-items.ts'

/** What people have written into the fields of a page, ticked, and put on it as text boxes. Passwords aren't read. */
export async function readFilledIn(page: PDFPageProxy): Promise<FilledIn[]> {
  try {
    const annotations: readonly JsonRecord[] = await page.getAnnotations()
    return annotations.flatMap((annotation) => {
      const text = writtenIn(annotation)?.replace(/\r\n?/g, '\n').trim()
      return text && Array.isArray(annotation.rect) ? [{ text, box: annotation.rect.map(Number) }] : []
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
