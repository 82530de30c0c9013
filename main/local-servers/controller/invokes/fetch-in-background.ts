/*
 * Follows a download that its caller has already started, and passes the files to the server once
 * they are complete. A failure ends here, so the server is left alone.
 */
import { messageOf } from '#shared/text/message-of.ts'
import { isStopped } from '../bootstrap-upgrade.ts'
import type { ModelDesk } from '../model-desk.ts'
import type { ManagedServer } from '../model-servers.ts'

/** Lets the files come while nobody waits, and then lets their server have them. */
export function fetchInBackground(
  { inBackground, logger, pages, servers }: ModelDesk,
  id: string,
  server: ManagedServer,
  download: Promise<unknown>,
): void {
  const fetched = async () => {
    try {
      await download
    } catch (error) {
      const reason = messageOf(error)
      // A download that was stopped on purpose isn't worth a warning.
      if (!isStopped(reason)) logger.warn('quorlix', `Download failed for ${id}: ${reason}`)
      return
    }
    logger.info('quorlix', `Downloaded and verified local model ${id}`)
    pages.now()
    await servers.takeUpFiles(server, `${id} download`)
  }
  inBackground(fetched())
}
