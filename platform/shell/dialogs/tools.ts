/*
 * Asks the user through a dialog program of the desktop: `osascript` on macOS, PowerShell on
 * Windows, elsewhere `zenity` or else `kdialog`. `findDialogTool` wraps `runTool` in a runner that
 * can reopen a dialog, and one adapter per program turns requests into arguments, and exit code
 * and output back into paths or a button's number. Giving up yields an empty list or `cancelId`.
 * When an adapter can't show the buttons asked for, `ask` returns null at once, before a program
 * starts, so callers must check for that before they wait.
 */
import { statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { hasTool, runTool, type ToolResult } from '../desktop/tool.ts'
import type { FileFilter } from '../types.ts'
import type { DialogTool, MessageRequest, SaveRequest } from './requests.ts'

type RunDialog = (program: string, args: string[], more?: NodeJS.ProcessEnv) => Promise<ToolResult>
/** What a program of the desktop can ask. */
type Questions = Omit<DialogTool, 'bringForward'>

/**
 * The desktop's own dialogs. All texts reach the tools as arguments or in the environment, never within a script. One that
 * is open at `signal` closes, as if the user had given up.
 */
export function findDialogTool(env: NodeJS.ProcessEnv, signal = new AbortController().signal): DialogTool | null {
  // Belongs to the dialog started last, since `run` replaces it at each start. An abort before the
  // first dialog therefore hits a controller that nothing listens to.
  let again = new AbortController()
  const run: RunDialog = async (program, args, more) => {
    again = new AbortController()
    const { signal: closed } = again
    const result = await runTool(program, args, { ...env, ...more }, AbortSignal.any([signal, closed]))
    const isAnswered = result.code !== null
    // Only a dialog closed by `bringForward` opens again. If `signal` has ended too, it stays
    // closed, and if an exit code arrived just before the abort, that answer counts and the user
    // isn't asked twice.
    return closed.aborted && !signal.aborted && !isAnswered ? run(program, args, more) : result
  }
  const questions = findQuestions(run, env)
  // Nobody can raise another program's window, but a new one stands in front.
  return questions && { ...questions, bringForward: () => again.abort() }
}

function findQuestions(run: RunDialog, env: NodeJS.ProcessEnv): Questions | null {
  if (process.platform === 'darwin') return osascript(run)
  if (process.platform === 'win32') return powershell(run)
  if (hasTool('zenity', env)) return zenity(run)
  if (hasTool('kdialog', env)) return kdialog(run, env.HOME ?? '/')
  return null
}

const separator = '\x1f' // in no sensible path

/**
 * Any code but 0, null included, means no choice. One final line break goes, so "/a\x1f/b\n" split
 * at "\x1f" gives "/a" and "/b". Empty output would split into one empty string, which the filter
 * drops.
 */
function pathsOf({ code, output }: ToolResult, between: string): string[] {
  return code === 0
    ? output
        .replace(/\r?\n$/, '')
        .split(between)
        .filter(Boolean)
    : []
}

/**
 * Extensions come without a dot: "json" becomes "*.json", while "*" stays as it is, because "*.*"
 * would miss names without a dot.
 */
function patternsOf({ extensions }: FileFilter): string[] {
  return extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`))
}

function textOf({ message, detail }: MessageRequest): string {
  return detail ? `${message}\n\n${detail}` : message
}

/** GTK opens the folder itself only when its path ends in a slash. */
function startPath(path: string): string {
  // A path that doesn't exist gives undefined here instead of an error and passes unchanged, as
  // the name of a new file must. `join` doesn't double a slash that is already there.
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ? join(path, '/') : path
}

function zenity(runDialog: RunDialog): Questions {
  const run = (args: string[]) => runDialog('zenity', args)
  const choose = async (request: SaveRequest, options: string[]) => {
    const { title, defaultPath, filters = [] } = request
    const filterOption = (filter: FileFilter) => `--file-filter=${filter.name} | ${patternsOf(filter).join(' ')}`
    const start = defaultPath ? [`--filename=${startPath(defaultPath)}`] : []
    const own = ['--file-selection', `--title=${title}`, `--separator=${separator}`]
    return pathsOf(await run([...own, ...start, ...filters.map(filterOption), ...options]), separator)
  }
  return {
    chooseFiles: (request) => {
      const { folder, multiple } = request
      return choose(request, [...(folder ? ['--directory'] : []), ...(multiple ? ['--multiple'] : [])])
    },
    chooseNewFile: (request) => choose(request, ['--save', '--confirm-overwrite']),
    ask(request) {
      const { kind, title, buttons, defaultId, cancelId } = request
      if (buttons.length > 2) return null
      // With two buttons the ids are 0 and 1, so `1 - cancelId` is the other one: `cancelId` 0
      // gives 1, and 1 gives 0. A single button is always number 0.
      const confirmId = buttons.length === 1 ? 0 : 1 - cancelId
      const label = (id: number) => buttons[id]!.replaceAll('_', '__') // "_" marks the letter for the keyboard
      const question = [
        '--question',
        `--cancel-label=${label(cancelId)}`,
        `--icon-name=dialog-${kind === 'info' ? 'question' : kind}`,
      ]
      const own = buttons.length === 1 ? [`--${kind}`] : question
      const options = ['--no-markup', `--title=${title}`, `--text=${textOf(request)}`, `--ok-label=${label(confirmId)}`]
      // Makes Return press the cancel button when that is the default. Without it a hasty Return
      // would confirm.
      const cautious = defaultId === cancelId && buttons.length > 1 ? ['--default-cancel'] : []
      // Escape, a closed window and an abort all end with something other than 0 and so count as
      // cancelling.
      return run([...own, ...options, ...cautious]).then(({ code }) => (code === 0 ? confirmId : cancelId))
    },
  }
}

/** It asks no question whose default is the cautious answer, so all questions are left to the shell's own box. */
function kdialog(run: RunDialog, home: string): Questions {
  const choose = async (kind: string, request: SaveRequest, options: string[] = []) => {
    const { title, defaultPath, filters = [] } = request
    const patterns = filters.map((filter) => `${filter.name} (${patternsOf(filter).join(' ')})`)
    // `kdialog` takes the start path and the filter by position, so a start must be there even
    // when none was asked for, or the filter would be read as the path.
    const start = defaultPath ?? home
    const args = [
      `--${kind}`,
      start,
      ...(patterns.length > 0 ? [patterns.join('|')] : []),
      '--title',
      title,
      ...options,
    ]
    return pathsOf(await run('kdialog', args), '\n')
  }
  return {
    chooseFiles(request) {
      if (request.folder) return choose('getexistingdirectory', { ...request, filters: [] })
      // `--separate-output` prints one path per line, which is what `choose` splits at; without it
      // several paths would share a line.
      return choose('getopenfilename', request, request.multiple ? ['--multiple', '--separate-output'] : [])
    },
    chooseNewFile: (request) => choose('getsavefilename', request),
    ask(request) {
      if (request.buttons.length > 1) return null
      // The text is shown as rich text, so its own markup must be escaped, and "&" first: "a<b"
      // becomes "a&lt;b", whereas the other order would turn that into "a&amp;lt;b".
      const plain = textOf(request).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>')
      const box = request.kind === 'info' ? '--msgbox' : '--sorry'
      return run('kdialog', [box, `<qt>${plain}</qt>`, '--title', request.title]).then(() => 0)
    },
  }
}

/**
 * Takes the command, the text and the options as arguments and prints a JSON list of strings,
 * whether one thing was chosen or several. JSON can't carry a `Path`, so the start folder is
 * converted here. Errors other than giving up are thrown on, which makes the exit code nonzero.
 */
const osascriptRequest = `function run([command, text, options]) {
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  const wishes = JSON.parse(options)
  if (wishes.defaultLocation) wishes.defaultLocation = Path(wishes.defaultLocation)
  app.activate()
  try {
    const answer = command === 'displayDialog' ? app.displayDialog(text, wishes).buttonReturned : app[command](wishes)
    return JSON.stringify([answer].flat().map(String))
  } catch (error) {
    if (error.errorNumber === -128) return '[]' // the user gave up
    throw error
  }
}`

function osascript(run: RunDialog): Questions {
  const request = async (command: string, text: string, options: object): Promise<string[]> => {
    // `JSON.stringify` leaves out undefined values, so options that weren't asked for, such as
    // `ofType`, don't reach the dialog at all.
    const args = ['-l', 'JavaScript', '-e', osascriptRequest, command, text, JSON.stringify(options)]
    const { code, output } = await run('osascript', args)
    return code === 0 ? JSON.parse(output) : []
  }
  const startOf = (path?: string) => {
    if (!path) return {}
    const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory()
    // A path that is no existing folder is split: "/a/b.json" gives the location "/a" and the name
    // "b.json".
    return isFolder ? { defaultLocation: path } : { defaultLocation: dirname(path), defaultName: basename(path) }
  }
  return {
    chooseFiles({ title, defaultPath, filters, folder, multiple }) {
      const { defaultLocation } = startOf(defaultPath)
      const ofType = filters?.flatMap((filter) => filter.extensions)
      const options = { withPrompt: title, defaultLocation, multipleSelectionsAllowed: multiple }
      return folder ? request('chooseFolder', '', options) : request('chooseFile', '', { ...options, ofType })
    },
    chooseNewFile: ({ title, defaultPath }) =>
      request('chooseFileName', '', { withPrompt: title, ...startOf(defaultPath) }),
    ask(wish) {
      const { kind, title, buttons, defaultId, cancelId } = wish
      if (buttons.length > 3) return null
      const icon = kind === 'info' ? 'note' : 'caution'
      // The dialog counts its buttons from 1, the request from 0.
      const options = {
        withTitle: title,
        buttons,
        defaultButton: defaultId + 1,
        cancelButton: cancelId + 1,
        withIcon: icon,
      }
      // The answer is the button's label, which is looked up to get its number. Pressing the
      // cancel button raises the error that the script turns into an empty list, hence `cancelId`.
      return request('displayDialog', textOf(wish), options).then(([button]) =>
        button ? buttons.indexOf(button) : cancelId,
      )
    },
  }
}

/**
 * Except for messages, `kind` names the Windows Forms class and the properties are set by name, so
 * the keys built below must be spelled as in that class. UTF-8 output keeps letters beyond ASCII
 * in paths intact. A cancelled dialog prints nothing, which `pathsOf` turns into an empty list.
 */
const powershellRequest = `
$wish = $env:VX_DIALOG | ConvertFrom-Json
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
if ($wish.kind -eq 'message') {
  [void][Windows.Forms.MessageBox]::Show($wish.text, $wish.title, 'OK', $wish.icon)
  return
}
$dialog = New-Object "Windows.Forms.$($wish.kind)"
foreach ($property in $wish.properties.PSObject.Properties) { $dialog.($property.Name) = $property.Value }
if ($dialog.ShowDialog() -ne 'OK') { return }
if ($wish.kind -eq 'FolderBrowserDialog') { $dialog.SelectedPath } else { $dialog.FileNames }`

/** Its message boxes have fixed buttons, so all questions are left to the shell's own box. */
function powershell(run: RunDialog): Questions {
  const request = async (wish: object) => {
    // Windows Forms needs a single-threaded apartment for its file dialogs, hence `-STA`.
    const args = ['-NoProfile', '-STA', '-Command', powershellRequest]
    return pathsOf(await run('powershell', args, { VX_DIALOG: JSON.stringify(wish) }), '\r\n')
  }
  const fileProperties = ({ title, defaultPath, filters = [] }: SaveRequest) => {
    // Names and patterns alternate between bars, as in "Images|*.png;*.jpg|Text|*.txt".
    const patterns = filters.map((filter) => `${filter.name}|${patternsOf(filter).join(';')}`)
    const isFolder = defaultPath && statSync(defaultPath, { throwIfNoEntry: false })?.isDirectory()
    const start = isFolder ? { InitialDirectory: defaultPath } : { FileName: defaultPath ?? '' }
    return { Title: title, Filter: patterns.join('|'), ...start }
  }
  return {
    chooseFiles(wish) {
      const { title, defaultPath, folder, multiple = false } = wish
      if (folder) {
        const properties = { Description: title, SelectedPath: defaultPath ?? '' }
        return request({ kind: 'FolderBrowserDialog', properties })
      }
      return request({ kind: 'OpenFileDialog', properties: { ...fileProperties(wish), Multiselect: multiple } })
    },
    chooseNewFile: (wish) => request({ kind: 'SaveFileDialog', properties: fileProperties(wish) }),
    ask(wish) {
      if (wish.buttons.length > 1) return null
      const icon = wish.kind === 'info' ? 'Information' : 'Warning'
      // With one button there is nothing to tell apart, so any ending counts as button 0.
      return request({ kind: 'message', title: wish.title, text: textOf(wish), icon }).then(() => 0)
    },
  }
}
