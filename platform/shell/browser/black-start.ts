import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const name = 'Vantrel'
/** The dark theme that each version of the toolkit comes with. */
const darkThemes = { 'gtk-3.0': 'Adwaita', 'gtk-4.0': 'Default' }
const black = 'window.background:not(.dialog), textview.view, textview text { background-color: #000 }'

/**
 * Until its page paints, a window on Linux has the colours of the desktop's theme: white, or grey. So the browser gets a
 * theme in which they are black. Gives the variables by which it is found.
 */
export function blackStart(profile: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (process.platform !== 'linux' || env.GTK_THEME) return {}
  const data = join(profile, 'share')
  if (!existsSync(data)) writeTheme(join(data, 'themes', name))
  if (!existsSync(join(profile, 'Default'))) useDesktopTheme(join(profile, 'Default'))
  return { GTK_THEME: name, XDG_DATA_DIRS: `${data}:${env.XDG_DATA_DIRS || '/usr/local/share:/usr/share'}` }
}

function writeTheme(folder: string): void {
  for (const [version, dark] of Object.entries(darkThemes)) {
    mkdirSync(join(folder, version), { recursive: true })
    const base = `@import url("resource:///org/gtk/libgtk/theme/${dark}/gtk-dark.css");`
    writeFileSync(join(folder, version, 'gtk.css'), `${base}\n${black}\n`)
  }
}

/** On some desktops a new profile would have colours of its own. */
function useDesktopTheme(folder: string): void {
  mkdirSync(folder, { mode: 0o700 })
  const settings = { extensions: { theme: { system_theme: 1 } } }
  writeFileSync(join(folder, 'Preferences'), JSON.stringify(settings), { mode: 0o600 })
}
