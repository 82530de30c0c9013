/*
 * Turns sandbox rules into a profile for `sandbox-exec` of macOS. Preparing a command writes that
 * profile into a file and gives the launcher the paths of the program and the profile. The profile
 * starts by allowing everything, then takes away reading from some places and writing from all but
 * the listed ones.
 */
import { access, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../workspace/paths.ts'
import type { SandboxBackend, SandboxRules } from './sandbox-rules.ts'

const devices = ['null', 'zero', 'tty', 'ptmx', 'dtracehelper', 'urandom', 'random']

/** The sandbox of macOS. Fails when it isn't there. */
export async function seatbelt(program = '/usr/bin/sandbox-exec'): Promise<SandboxBackend> {
  await access(program)
  return {
    name: 'macos_seatbelt',
    async prepare({ file, root, rules }) {
      await writeFile(`${file}.sb`, buildSeatbeltProfile(root, rules), { mode: 0o600 })
      return { VX_SANDBOX_EXEC_BIN: program, VX_SANDBOX_PROFILE: `${file}.sb` }
    },
  }
}

/** The rules as the sandbox of macOS reads them. For a path the last line that names it counts. */
export function buildSeatbeltProfile(root: string, rules: SandboxRules): string {
  const { hidden, hiddenFiles, writable, readOnlyFolders, readOnlyFiles } = rules
  // These would become unreadable with the hidden folder around them: for a hidden `/h` and a
  // writable `/h/w`, reading is denied below `/h` and then allowed again below `/h/w`.
  const shown = writable.filter((folder) => hidden.some((outer) => isInside(outer, folder)))
  const lines = [
    '(version 1)',
    '(allow default)',
    ...block('deny file-read*', hidden.map(subpath)),
    ...block('allow file-read*', shown.map(subpath)),
    ...block('deny file-read* network-outbound', hiddenFiles.map(literal)),
    '(deny file-write*)',
    ...block('allow file-write*', [
      ...devices.map((name) => literal(`/dev/${name}`)),
      '(regex #"^/dev/ttys[0-9]+$")',
      ...writable.map(subpath),
    ]),
    ...block('deny file-write*', [...readOnlyFolders.map(subpath), ...readOnlyFiles.map(literal)]),
    // Without these no repository could be made.
    `(allow file-write-create ${literal(path.join(root, '.git/hooks'))})`,
    '(allow file-write* (regex #"\\.git/hooks/[^/]+\\.sample$"))',
  ]
  return `${lines.join('\n')}\n`
}

/**
 * Without places there must be no rule at all, since a bare `(deny file-read*)` would deny every
 * read.
 */
const block = (rule: string, places: readonly string[]) =>
  places.length > 0 ? [`(${rule}`, ...places.map((place) => `  ${place}`), ')'] : []

const subpath = (folder: string) => `(subpath ${quoted(folder)})`
const literal = (file: string) => `(literal ${quoted(file)})`
/**
 * `a"b` becomes `"a\"b"`, so a quotation mark in a path can't end the string early.
 */
const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`
