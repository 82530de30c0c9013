import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { SurgeryCommissionedJob } from '#shared/surgery/commission.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'

const MOST_JOBS = 24

/** The runs that the person has asked for, newest first. */
export class CommissionedJobs {
  readonly #file: string
  /** One after the other, or one of two that come together would be lost. */
  #adding: Promise<unknown> = Promise.resolve()

  constructor(homeDir: string) {
    this.#file = path.join(homeDir, '.vantrel', 'desktop', 'surgery-jobs.json')
  }

  async list(): Promise<readonly SurgeryCommissionedJob[]> {
    try {
      const jobs: unknown = JSON.parse(await readFile(this.#file, 'utf8'))
      return Array.isArray(jobs) ? jobs.slice(0, MOST_JOBS) : []
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        logNonFatalError('desktop/surgery-studio', error, 'read-stored-jobs')
      }
      return []
    }
  }

  /** Gives the list with it. Fails when it can't be kept. */
  add(job: SurgeryCommissionedJob): Promise<readonly SurgeryCommissionedJob[]> {
    const added = this.#adding.then(async () => {
      const jobs = [job, ...(await this.list())].slice(0, MOST_JOBS)
      await writeFileAtomic(this.#file, `${JSON.stringify(jobs, null, 2)}\n`)
      return jobs
    })
    this.#adding = added.catch(() => {})
    return added
  }
}
