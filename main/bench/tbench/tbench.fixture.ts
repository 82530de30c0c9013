/*
 * Gives tests a home folder on the real disk, a small task to put there and a recorder for
 * progress. A task is a map from relative paths to texts, the same shape that the home folder is
 * filled from, so maps can be spread together.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import type { TBenchProgress } from './records.ts'

/** Files by their paths in a new home folder. */
export async function createHome(files: Readonly<Record<string, string>>): Promise<string> {
  // The temporary folder may be reached through a symbolic link, as on macOS, and resolving it
  // lets paths compare equal.
  const home = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-tbench-')))
  // Registered before any file is written, so the folder goes even if writing fails.
  onTestFinished(() => rm(home, { recursive: true }))
  await addFiles(home, files)
  return home
}

export async function addFiles(home: string, files: Readonly<Record<string, string>>): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(home, name)), { recursive: true })
    await writeFile(path.join(home, name), text)
  }
}

/** A task that is done when `answer.txt` says "done". */
export const answerTask = (folder: string, settings = ''): Readonly<Record<string, string>> => ({
  [`${folder}/task.toml`]: settings,
  [`${folder}/instruction.md`]: '<!-- harbor-canary 1234 -->\nWrite "done" into answer.txt.\n',
  [`${folder}/environment/Dockerfile`]: 'FROM scratch\nWORKDIR /app\nRUN echo open > answer.txt\n',
  [`${folder}/tests/test.sh`]: answerTest,
})

/**
 * The trace of 40000 characters exceeds what `runTBenchProcess` keeps by default, so a report
 * printed whole through it would lose its beginning.
 */
const answerTest = `#!/bin/bash
report() { echo '{"results":{"tests":[{"name":"answer","status":"'$1'","message":"It says '$(cat answer.txt)'.","trace":"'$trace'"}]}}'; }
trace=$(printf %40000s | tr ' ' x)
if [ "$(cat answer.txt)" = done ]; then reward=1; else reward=0; fi
[ $reward = 1 ] && report passed > /logs/verifier/ctrf.json || report FAILED > /logs/verifier/ctrf.json
echo $reward > /logs/verifier/reward.txt
`

/** Steps by their labels, with how they ended. */
export function recordSteps() {
  const steps: [label: string, exitCode: number | undefined][] = []
  const progress: TBenchProgress = {
    status: () => {},
    step(label) {
      // The same array is pushed now and changed at the end, so an exit code of undefined marks a
      // step still running.
      const step: (typeof steps)[number] = [label, undefined]
      steps.push(step)
      return ({ exitCode }) => {
        step[1] = exitCode
      }
    },
  }
  return { steps, progress }
}
