import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { intakeDocuments } from './documents.ts'
import { intakeImageFiles } from './images.ts'
import { readWebPage } from './web-reader.ts'

/** Reads what a person attaches. What goes wrong is a text for them. */

interface Batch {
  readonly files: readonly File[]
  /** How many the prompt has already. */
  readonly existingCount: number
}

export const ProcessImages = command(
  'vx-composer/ProcessImages',
  ({ files, existingCount }: Batch) => Effect.promise(() => intakeImageFiles(files, existingCount)),
  { mode: 'queue' },
)

export const ProcessDocuments = command(
  'vx-composer/ProcessDocuments',
  ({ files, existingCount, sessionId }: Batch & { sessionId?: string }) =>
    Effect.promise(() => intakeDocuments(files, existingCount, sessionId)),
  { mode: 'queue' },
)

/** Only the last page that was asked for is read. */
export const IngestUrl = command('vx-composer/IngestUrl', ({ url }: { url: string }) => readWebPage(url), {
  mode: 'switch',
})
