import { realpathSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** How long a drive may take to wake up. */
const patienceMs = 3000
/** So long an answer holds, for the steps of one beginning. Much longer, and it would be no more than a guess. */
const freshMs = 100

interface Question {
  /** Ends with the answer or with the patience. */
  readonly heard: Promise<void>
  isLate: boolean
}

/** The open ones and the newest, by folder. A network drive may be silent for hours, and each question holds a thread. */
const questions = new Map<string, Question>()

/**
 * Asks in the background whether folders answer. To be awaited before anything looks there synchronously, which would hold
 * up every window for as long as a drive is silent. A folder that doesn't answer in time counts as away until it does.
 */
export async function hearFrom(...folders: readonly string[]): Promise<void> {
  await Promise.all(folders.map((folder) => ask(absolute(folder))))
}

function ask(folder: string): Promise<void> | undefined {
  if (!folder || isSilent(folder)) return
  const asked = questions.get(folder)
  if (asked) return asked.heard
  const answer = stat(folder)
    .catch(() => {})
    .then(() => {
      question.isLate = false
      setTimeout(() => questions.delete(folder), freshMs).unref()
      return false
    })
  const heard = Promise.race([answer, sleep(patienceMs, true, { ref: false })]).then((isLate) => {
    question.isLate = isLate
  })
  const question: Question = { heard, isLate: false }
  questions.set(folder, question)
  return heard
}

/** Whether a folder, or one around it, has been asked and doesn't answer. */
export function isSilent(text: string): boolean {
  const folder = absolute(text)
  if (!folder) return false
  for (const [asked, { isLate }] of questions) if (isLate && isWithin(asked, folder)) return true
  return false
}

/** Why nothing can be done there, for people. */
export const silenceOf = (folder: string): string => `The drive of ${folder} doesn't answer.`

/** The real path of an existing folder, or null. The text may begin with "~" for the person's home. */
export function resolveDirectory(text: string): string | null {
  const given = absolute(text)
  if (!given || isSilent(given)) return null
  try {
    const folder = realpathSync(given)
    return statSync(folder).isDirectory() ? folder : null
  } catch {
    return null
  }
}

/** Those that were found, by the text that named them. Agents ask at each step, and the drive may fall silent between two. */
const names = new Map<string, string>()
const mostNames = 1000

/** One name for a folder, by whatever way it was reached: its real path, or the absolute one while it isn't there. */
export function workingFolder(text: string): string {
  const known = names.get(text)
  if (known) return known
  const folder = absolute(text)
  if (!folder || isSilent(folder)) return folder
  try {
    const name = realpathSync(folder)
    if (names.size >= mostNames) names.clear()
    names.set(text, name)
    return name
  } catch {
    return folder
  }
}

/** A blank text names no folder. */
function absolute(text: string): string {
  const given = text.trim()
  if (!given) return ''
  return /^~($|[\\/])/.test(given) ? path.join(homedir(), given.slice(1)) : path.resolve(given)
}

function isWithin(folder: string, inner: string): boolean {
  const way = path.relative(folder, inner)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}
