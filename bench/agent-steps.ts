/*
 * Times an agent that writes files in a throwaway git repository, and how long the main process is
 * held up while it takes in a prompt. The app runs against a scripted model in another process,
 * and prompts are submitted from within the page. A prompt lists the files to write, so the
 * model's calls follow from its text alone. The order counts: the clean folder is timed before its
 * committed files are changed, because both figures come from the same project.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as pause } from 'node:timers/promises'
import { launchApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { type Figure, median } from './figure.ts'
import { startObedientModel, toWrite } from './obedient-model.ts'

const script = path.join(import.meta.dirname, '../main/program/entry/main.ts')
const changedFiles = 300
const writes = 5
const megabyte = 1_000_000

/** What a person waits for while an agent works on their project. */
export async function measureAgentSteps(): Promise<Figure[]> {
  const project = await mkdtemp(path.join(tmpdir(), 'vantrel-bench-'))
  await makeRepository(project)
  const model = await startObedientModel()
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') }
  const app = await launchApp({ script, args: ['--cwd', project], env })
  try {
    const { page } = await app.firstWindow()
    // Nobody is there to be asked, and the text has to fit.
    await invoke(page, 'ideSetPrefs', { interactiveApprovals: false, localModelQwen4ContextTokens: 1_000_000 })
    await timeWrites(page, 'js') // what is loaded with the first one

    const plain = await timeWrites(page, 'js')
    const typed = await timeWrites(page, 'ts')
    const short = await longestWait(() => ask(page, `'Good.'`))
    // The text is an expression that the page evaluates, so the megabyte itself isn't sent with
    // the script. The line has 19 characters with its line break: 1,000,000 / 19 is 52,631.6,
    // which repeat cuts to 52,631 lines, or 999,989 characters.
    const pasted = await longestWait(() => ask(page, `'A line of the log.\\n'.repeat(${megabyte / 19})`))
    // From here on the 300 files differ from the commit. Any earlier, the plain time would no
    // longer stand for a clean folder.
    await changeFiles(project)
    const amongChanges = await timeWrites(page, 'js')
    return [
      {
        what: `A write among ${changedFiles} changed files`,
        value: amongChanges,
        reference: { what: 'in a clean folder', value: plain },
      },
      { what: 'Another write of a .ts file', value: typed, reference: { what: 'of a .js file', value: plain } },
      { what: 'A pasted megabyte: longest wait', value: pasted, reference: { what: 'with one word', value: short } },
    ]
  } finally {
    await app.close()
    model.end()
    await rm(project, { recursive: true, maxRetries: 5 })
  }
}

async function makeRepository(project: string): Promise<void> {
  await mkdir(path.join(project, 'parts'))
  await changeFiles(project)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project })
  git('init', '--quiet')
  git('add', '.')
  git('-c', 'user.name=a', '-c', 'user.email=a@a.test', 'commit', '--quiet', '--message', 'Parts')
}

/** Each time with other lines. */
async function changeFiles(project: string): Promise<void> {
  // The clock has moved on since the last call, so a second call leaves every file different from
  // what was committed.
  const lines = `${performance.now()}\n`.repeat(50)
  for (let number = 0; number < changedFiles; number++)
    await writeFile(path.join(project, 'parts', `${number}.txt`), lines)
}

/** From one write to the next in the same turn. */
async function timeWrites(page: ShellPage, extension: 'js' | 'ts'): Promise<number> {
  // Six files of one name, so each write after the first replaces the content with another. Six
  // writes have five gaps between them.
  const files = Array.from({ length: writes + 1 }, (_, number) => ({
    name: `part.${extension}`,
    content: `export const part = ${number}\n`,
  }))
  const calls = await ask(page, JSON.stringify(toWrite(files)))
  // Each start minus the one before it: 100, 140 and 190 give 40 and 50.
  return median(calls.slice(1).map((time, number) => time - calls[number]!))
}

/** The script makes the prompt in the page. Gives when each of the agent's calls began. */
const ask = (page: ShellPage, script: string) =>
  page.run<number[]>(`new Promise((resolve) => {
    const calls = []
    VantrelDesktop.agent.onEvent(({ kind }) => {
      if (kind === 'ask') calls.push(performance.now())
      if (kind === 'ended') resolve(calls)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'bench', text: ${script} })
  })`)

const invoke = (page: ShellPage, method: string, said: object) =>
  page.run(`VantrelDesktop.ide.invoke('${method}', ${JSON.stringify(said)})`)

/** How long the main process answered nobody. */
async function longestWait(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await work()
  await pause(50) // the last wait counts when it is over
  delay.disable()
  // The histogram counts in nanoseconds: 12,000,000 becomes 12 ms.
  return delay.max / 1e6
}
