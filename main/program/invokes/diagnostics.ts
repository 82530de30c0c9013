/*
 * Collects the state of the program, from workspace and settings to engine and logs, and hands it
 * to exportDiagnosticsFile. What takes waiting, git and the features' shares, is fetched
 * beforehand, because the callback that builds the record is synchronous.
 */
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type DiagnosticsExport, exportDiagnosticsFile } from '../../host/windows/diagnostics-file.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Writes what support needs to know into a file of the person's choice. */
export async function exportDiagnostics(runtime: DesktopRuntime): Promise<DiagnosticsExport> {
  const { engine, features, logger, updater, windowBus } = runtime
  // A failed refresh is logged and gives null, so the export goes on with an empty branch and 0
  // changed files.
  const git = windowBus.lastGitSnapshot ?? (await windowBus.refreshGitStatusAndPush().catch(withoutGit))
  // Spread in after prefs and engine, so a share of the same name would replace them, but not
  // updater or logs.
  const shares = await features.gather('diagnostics')
  return exportDiagnosticsFile(windowBus.primaryWindow(), () => ({
    workspace: {
      cwd: runtime.activeCwd,
      recentCount: runtime.recentCwds.length,
      gitBranch: git?.branch ?? '',
      gitChangedFiles: git?.files.length ?? 0,
    },
    prefs: runtime.prefs,
    engine: engine.getDiagnostics(),
    languageServices: {
      services: engine.getActiveLspServiceCount(),
      processes: engine.getActiveLspProcessCount(),
    },
    ...shares,
    updater: updater.currentUpdateState(),
    logs: logger.getRecentEntries(),
  }))
}

function withoutGit(error: unknown): null {
  logNonFatalError('desktop/runtime-factory', error, 'diagnostics-git-snapshot')
  return null
}
