import { messageOf } from '#shared/text/message-of.ts'
import { isStopped } from '../bootstrap-upgrade.ts'
import type { ModelDesk } from '../model-desk.ts'

/** Lets the files come while nobody waits, and then lets the model have them. */
export function fetchInBackground(
  { inBackground, logger, pages }: ModelDesk,
  id: string,
  download: Promise<unknown>,
  use: () => Promise<unknown>,
): void {
  const fetched = async () => {
    try {
      await download
    } catch (error) {
      const reason = messageOf(error)
      if (!isStopped(reason)) logger.warn('quorlix', `Download failed for ${id}: ${reason}`)
      return
    }
    logger.info('quorlix', `Downloaded and verified local model ${id}`)
    pages.now()
    await use()
  }
  inBackground(fetched())
}
