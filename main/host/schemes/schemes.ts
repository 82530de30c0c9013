import { builtFile } from '../../base/files/built-file.ts'
import { desktopShell } from '../../base/shell.ts'
import { protectLiveWebPages, registerAppScheme } from './app-scheme.ts'
import { registerArtifactProtocol } from './artifact-preview.ts'
import { registerMcpAppProtocol } from './mcp-app-panel.ts'

/** Everything that windows load from the program itself. Has to stand before the browser starts. */
export function registerPrivilegedSchemes(): void {
  desktopShell.schemes.declare([
    { scheme: 'vantrel', host: 'app', fetch: true },
    { scheme: 'vx-artifact', host: 'preview' },
    { scheme: 'vx-mcp-app', host: 'panel' },
  ])
  registerAppScheme(builtFile('renderer'))
  registerArtifactProtocol()
  registerMcpAppProtocol()
  protectLiveWebPages()
}
