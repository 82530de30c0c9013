import { arch, homedir, platform, release } from 'node:os'
import path from 'node:path'
import type { ShellWindow } from '#platform/shell/types.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { isSecretFieldName, redactSecrets } from '#shared/text/redact.ts'
import { desktopChannel } from '../../base/env/renderer-address.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { desktopShell } from '../../base/shell.ts'

export type DiagnosticsExport =
  { ok: true; path: string } | { ok: false; canceled: true } | { ok: false; error: string }

export interface DiagnosticsFileOptions {
  /** Without it a person is asked. */
  outputPath?: string
  /** Shows the file in the file manager; without it, when a person has chosen the place. */
  reveal?: boolean
}

/** Writes what `build` knows of the program into a file for support. */
export async function exportDiagnosticsFile(
  window: ShellWindow | null,
  build: () => Record<string, unknown>,
  { outputPath = '', reveal }: DiagnosticsFileOptions = {},
): Promise<DiagnosticsExport> {
  const given = outputPath.trim()
  const file = given || (await askForFile(window))
  if (!file) return { ok: false, canceled: true }
  try {
    const record = { ...describeProgram(), ...build() }
    await writeFileAtomic(file, `${JSON.stringify(record, withoutSecrets, 2)}\n`)
    if (reveal ?? !given) void desktopShell.files.showInFolder(file)
    return { ok: true, path: file }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

function askForFile(window: ShellWindow | null): Promise<string | null> {
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  return desktopShell.dialogs.save(window, {
    title: 'Export Vantrel Diagnostics',
    defaultPath: path.join(homedir(), `vantrel-diagnostics-${time}.json`),
    filters: [{ name: 'JSON', extensions: ['json'] }],
  })
}

function describeProgram() {
  const { name, version, isPackaged, versions } = desktopShell.app
  return {
    exportedAt: new Date().toISOString(),
    app: { name, version, isPackaged, channel: desktopChannel },
    platform: { os: platform(), arch: arch(), release: release(), ...versions },
  }
}

/** Commands, log lines and addresses may hold keys, and the file goes to other people. */
function withoutSecrets(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return value
  return isSecretFieldName(field) ? '[REDACTED]' : redactSecrets(value)
}
