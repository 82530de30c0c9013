import { Effect } from 'effect'
import { subscription } from '#platform/page/index.ts'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { numberOf, textOf } from '#shared/json/fields.ts'
import { askHost } from '../../host-bridge/ask-host.ts'

/** How much the host finds to read in a PDF. `error` tells why it can't read it. */
export type PdfLength = Pick<
  FileAttachment,
  'id' | 'pageCount' | 'extractedChars' | 'extractedTokens' | 'truncated' | 'error'
>

type Unmeasured = Pick<FileAttachment, 'id'> & { readonly dataBase64: string }

/** Reading may take long, so nobody waits for this. Whoever sends the prompt at once only doesn't hear of it. */
export const pdfLength = subscription<PdfLength, Unmeasured>('vx-composer/PdfLength', (emit, { id, dataBase64 }) =>
  Effect.map(askHost('ideMeasurePdf', { dataBase64 }), ({ error, errorTag, truncated, ...measured }) =>
    emit({
      id,
      pageCount: numberOf(measured.pageCount),
      extractedChars: numberOf(measured.extractedChars) ?? 0,
      extractedTokens: numberOf(measured.extractedTokens) ?? 0,
      truncated: truncated === true,
      // A host that has never tried names no type.
      ...(errorTag !== undefined && { error: textOf(error) }),
    }),
  ),
)

/** The first one of which it isn't known yet. */
export function findUnmeasured(files: readonly FileAttachment[]): Unmeasured | undefined {
  for (const { category, id, dataBase64, extractedText, extractedTokens } of files) {
    if (category === 'pdf' && dataBase64 && extractedText === undefined && extractedTokens === undefined)
      return { id, dataBase64 }
  }
  return undefined
}
