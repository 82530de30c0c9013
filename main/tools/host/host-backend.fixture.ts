/*
 * Builds a real backend over a temporary git repository with one commit, and gives tests a `call`
 * that goes through the handler of the built-in tools.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { createHostBackend, type HostBackendOptions } from './host-backend.ts'
import { handleBuiltinMcpToolCall } from './vantrel-tools.ts'

/** A backend with a folder of its own, and a person who allows everything unless `confirmCommand` says otherwise. */
export async function startTestHost(neighbours: Partial<HostBackendOptions> = {}) {
  // The temporary folder can lie behind a symlink, as on macOS; resolved here, paths compare equal
  // in tests.
  const root = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-host-')))
  // Registered before git runs, so the folder goes even when the setup fails.
  onTestFinished(() => rm(root, { recursive: true }))
  const folder = path.join(root, 'project')
  execFileSync('git', ['init', '-q', '-b', 'main', folder])
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args]).toString()
  await writeFile(path.join(folder, 'a.txt'), 'one\n')
  git('add', '.')
  // The identity is given inline, so the commit works on computers without a git configuration.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', 'commit', '-q', '-m', 'First')
  // Tests that need turns pass their own `turns`, which replace these as a whole.
  const nobody = async () => {
    throw new Error('Nobody answers.')
  }
  const backend = createHostBackend({
    activeFolder: () => folder,
    recentFolders: () => [folder],
    person: () => null,
    notify: () => {},
    confirmCommand: async () => true,
    quoteForeignText: async (_, text) => `> ${text}`,
    turns: { runTurn: nobody, steer: nobody, interrupt: nobody },
    ...neighbours,
  })
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever an agent would read
  const call = (tool: string, args?: unknown): Promise<any> => handleBuiltinMcpToolCall(backend, tool, args, folder)
  return { root, folder, git, call }
}
