import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runTool } from './tool.ts'

export interface Launch {
  program: string
  args: string[]
  /** With a picture of its own the program stands in the desktop's menu, too. */
  icon?: string
}

/** The name by which a Linux desktop knows the application: its entry file, also for badges. */
export const desktopEntryName = 'vantrel.desktop'

/** Makes the OS start the program with the link as its last argument when a link of the scheme is opened. */
export async function registerLinks(scheme: string, launch: Launch, env: NodeJS.ProcessEnv): Promise<void> {
  const register = { darwin: registerOnMacos, win32: registerOnWindows }[process.platform as string] ?? registerOnLinux
  await register(scheme, launch, env).catch((error) => {
    console.error(`Links that begin with ${scheme}: can't be opened by this program: ${error.message}`)
  })
}

async function registerOnLinux(scheme: string, launch: Launch, env: NodeJS.ProcessEnv): Promise<void> {
  const folder = join(env.XDG_DATA_HOME || join(env.HOME || homedir(), '.local', 'share'), 'applications')
  const file = join(folder, desktopEntryName)
  const entry = desktopEntry(scheme, launch)
  const found = await readFile(file, 'utf8').catch(() => '')
  // An unchanged entry is left alone: the user may have chosen another program for these links.
  if (found === entry) return
  // So is that of an installed program, by one that runs from its source.
  const [, icon] = /^Icon=(.+)$/m.exec(found) ?? []
  if (!launch.icon && icon && existsSync(icon)) return
  await mkdir(folder, { recursive: true })
  await writeFile(file, entry)
  await succeed('xdg-mime', ['default', desktopEntryName, `x-scheme-handler/${scheme}`], env)
}

/** Where the program has been deleted, desktops pass over its entry. */
export function desktopEntry(scheme: string, launch: Launch): string {
  const command = [launch.program, ...launch.args].map(quoteForEntry).join(' ')
  return `[Desktop Entry]
Type=Application
Name=Vantrel
Exec=${command} %u
TryExec=${launch.program.replaceAll('\\', '\\\\')}
MimeType=x-scheme-handler/${scheme};
StartupWMClass=Vantrel
${launch.icon ? `Icon=${launch.icon}` : 'NoDisplay=true'}
`
}

/** Two layers: the quoting of an argument, and that of any text in an entry file. */
function quoteForEntry(argument: string): string {
  if (/^[\w/.:=,+-]+$/.test(argument)) return argument // small desktops don't understand quotes
  const quoted = `"${argument.replace(/[\\"`$]/g, '\\$&').replaceAll('%', '%%')}"`
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')
}

/** A small applet takes the link from the OS and starts the program; macOS hands links to bundles only. */
async function registerOnMacos(scheme: string, launch: Launch, env: NodeJS.ProcessEnv): Promise<void> {
  const folder = join(env.HOME || homedir(), 'Library', 'Application Support', 'Vantrel')
  const applet = join(folder, 'Vantrel Links.app')
  const information = join(applet, 'Contents', 'Info.plist')
  const command = [launch.program, ...launch.args].map((part) => `'${part.replaceAll("'", `'\\''`)}'`).join(' ')
  const script = `on open location link
  do shell script ${JSON.stringify(command)} & " " & quoted form of link & " > /dev/null 2>&1 &"
end open location`
  const source = join(folder, 'links.applescript')
  if ((await readFile(source, 'utf8').catch(() => null)) === script) return
  await mkdir(folder, { recursive: true })
  await succeed('osacompile', ['-o', applet, '-e', script], env)
  const types = JSON.stringify([{ CFBundleURLName: 'Vantrel', CFBundleURLSchemes: [scheme] }])
  await succeed('plutil', ['-replace', 'CFBundleIdentifier', '-string', 'com.vantrel.links', information], env)
  await succeed('plutil', ['-replace', 'CFBundleURLTypes', '-json', types, information], env)
  await succeed('plutil', ['-replace', 'LSUIElement', '-bool', 'YES', information], env)
  await succeed('codesign', ['--force', '--sign', '-', applet], env)
  await succeed('open', ['-g', applet], env) // the first start makes its scheme known
  await writeFile(source, script)
}

async function registerOnWindows(scheme: string, launch: Launch, env: NodeJS.ProcessEnv): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const command = [launch.program, ...launch.args, '%1'].map((part) => `"${part}"`).join(' ')
  await succeed('reg', ['add', key, '/ve', '/d', `URL:${scheme}`, '/f'], env)
  await succeed('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f'], env)
  await succeed('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f'], env)
}

async function succeed(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<void> {
  const { code, error } = await runTool(program, args, env)
  if (code !== 0) throw new Error(error.trim() || `${program} ended with code ${code}`)
}
