import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** What became of files that a person wants to attach. */
export interface Intake<Attachment> {
  /** In the order of the files. */
  readonly attachments: readonly Attachment[]
  /** Why some are missing. */
  readonly error: string | null
}

/** Gives the attachment, or says why it can't. */
export type ReadFile<Attachment extends object> = (file: File) => Promise<Attachment | string>

/** Reads as many files as a prompt has room for, one by one. What is wrong with one doesn't keep out the others. */
export async function readFiles<Attachment extends object>(
  files: readonly File[],
  { existingCount, most, what }: { existingCount: number; most: number; what: 'images' | 'files' },
  read: ReadFile<Attachment>,
): Promise<Intake<Attachment>> {
  const room = Math.max(0, most - existingCount)
  if (room === 0) return { attachments: [], error: `You can attach up to ${most} ${what} per message.` }
  const attachments: Attachment[] = []
  const errors = files.length > room ? [`Only the first ${most} ${what} can be attached per message.`] : []
  for (const file of files.slice(0, room)) {
    const attachment = await read(file).catch((failure: unknown) => {
      logNonFatalError('page/composer', failure, 'read-file')
      return couldNotAttach(file)
    })
    if (typeof attachment === 'string') errors.push(attachment)
    else attachments.push(attachment)
  }
  return { attachments, error: errors.join(' ') || null }
}

export const couldNotAttach = ({ name }: File): string => `Could not attach "${name}".`
