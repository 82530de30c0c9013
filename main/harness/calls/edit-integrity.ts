import { execFile } from 'node:child_process'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { runInThread } from '../../base/thread.ts'

const inThread = runInThread<typeof import('./typescript-syntax.ts')>(
  new URL('./typescript-syntax.ts', import.meta.url),
  { isKept: true },
)

const largestJson = 64 * 1024
const largestSource = 512 * 1024
/** On a busy computer starting a program takes long. */
const limitMs = 10_000
/** What loads the compiler goes on after that, so that the next edits needn't wait for it again. */
const loadingMs = 60_000

const pythonCheck = `
import ast, re, sys
try:
    with open(sys.argv[1], "rb") as file:
        source = file.read()
    # What begins further in is a piece that is put in elsewhere.
    if not re.match(rb"(?:[ \\t]*\\r?\\n)*[ \\t]+\\S", source):
        ast.parse(source, sys.argv[1])
except SyntaxError as error:
    print(f"SyntaxError line {error.lineno}: {error.msg} (Python {sys.version.split()[0]})")
    sys.exit(1)
`

interface EditedFile {
  readonly folder: string
  /** As the agent has written it. */
  readonly named: string
  readonly absPath: string
}
type Check = (file: EditedFile) => Promise<string | undefined>

const checkTypeScript: Check = async ({ absPath, named }) => {
  const text = await readSmall(absPath, largestSource)
  // Translations of Qt have the same ending, and are XML.
  if (!text || /^\uFEFF?\s*<[?!]/.test(text)) return
  const checked = inThread('findTypeScriptError', [path.basename(absPath), text], { withinMs: loadingMs })
  const error = await Promise.race([checked, wait(limitMs, undefined, { ref: false })])
  if (!error) return
  return `TypeScript syntax error in ${named}${error} — fix syntax now; finish coupled file edits before running full test suite.`
}

const checks: Readonly<Record<string, Check>> = {
  '.json': async ({ absPath, named }) => {
    // Some editors begin a file with a mark of its byte order, which the tools keep.
    const text = (await readSmall(absPath, largestJson))?.replace(/^\uFEFF/, '')
    // Settings of many programs may hold comments.
    if (!text || /^[^\S\n]*\/[/*]/m.test(text)) return
    try {
      JSON.parse(text)
    } catch (error) {
      const reason = error instanceof Error && error.message ? `: ${error.message}` : ''
      return `${named} contains invalid JSON syntax after edit${reason}. Fix the JSON syntax immediately before continuing.`
    }
  },
  '.ts': checkTypeScript,
  '.tsx': checkTypeScript,
  '.mts': checkTypeScript,
  '.cts': checkTypeScript,
  '.vesk': async ({ absPath, named }) => {
    const lines = (await readSmall(absPath, largestSource))?.split('\n') ?? []
    const line = lines.findIndex((text) => /^(<{7} |={7}|>{7} )/.test(text)) + 1
    if (line === 0) return
    return `${named} line ${line} contains an unresolved git conflict marker — fix before running checks.`
  },
  '.py': async ({ absPath, folder, named }) => {
    const said = await askPython(absPath, folder)
    // A launcher that finds no Python fails, too.
    if (!said?.startsWith('SyntaxError')) return
    return `Python syntax error in ${named}: ${said} — fix this syntax error before running tests, or leave it if the project runs on a newer Python.`
  },
}

/**
 * Whether a file can still be read by what it is written for, as a note for the agent that has just edited it under this
 * name.
 */
export async function checkEditIntegrity(
  folder: string,
  named: string,
  absPath = path.resolve(folder, named),
): Promise<string | undefined> {
  const check = checks[path.extname(named).toLowerCase()]
  // What can't be checked is no fault of the edit.
  const fault = await check?.({ folder, named, absPath }).catch(() => undefined)
  return fault && `[Edit Integrity WARNING: ${fault}]`
}

/** Undefined for what is no regular file, or a larger one. */
export async function readSmall(file: string, largest: number): Promise<string | undefined> {
  try {
    const stats = await stat(file)
    return stats.isFile() && stats.size <= largest ? await readFile(file, 'utf8') : undefined
  } catch {
    return // gone meanwhile
  }
}

/** The system's own: that of the project might run what the project names. Undefined when it says nothing against the file. */
function askPython(file: string, cwd: string): Promise<string | undefined> {
  const options = { cwd, timeout: limitMs, maxBuffer: 8192 }
  return new Promise((resolve) => {
    const child = execFile('python3', ['-I', '-c', pythonCheck, file], options, (error, output, errors) => {
      const hasRefused = typeof error?.code === 'number' && !error.killed
      resolve(hasRefused ? `${output} ${errors}`.replace(/\s+/g, ' ').trim() : undefined)
    })
    child.stdin?.end()
  })
}
