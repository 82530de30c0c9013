/*
 * Connects the controller of the local models and the display of their inference to the running
 * program. Both builders take the local servers directly but reach the runtime through `current`,
 * called anew at each use, so that preferences, windows and engine are those of the moment. News
 * for the pages goes out as events on the window bus.
 */
import { existsSync } from 'node:fs'
import { desktopShell } from '../host/base/shell.ts'
import { createDesktopWindow } from '../host/windows/desktop-window.ts'
import { revealInFileManager } from '../host/windows/reveal.ts'
import { LocalModelController } from '../local-servers/controller/local-model-controller.ts'
import type { InferenceHud } from '../local-servers/hud/inference-invokes.ts'
import { Popout, popoutWindows } from '../local-servers/hud/popout.ts'
import { Qwen4TelemetryHub } from '../local-servers/hud/telemetry-hub.ts'
import { resolveZuzuravServeBinaryPath } from '../models/catalogue/server-programs.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import type { LocalServers } from './local-servers.ts'
import { savePrefs } from './prefs.ts'

type Current = () => DesktopRuntime

/** What pages do with the models on this computer. */
export function createLocalModels(localServers: LocalServers, current: Current): LocalModelController {
  const { places } = localServers
  return new LocalModelController({
    ...localServers,
    getPrefs: () => current().prefs,
    savePrefs: (patch) => savePrefs(current(), patch),
    pushSnapshot: (snapshot) => current().windowBus.pushIdeEventToWeb({ kind: 'local_model', snapshot }),
    isTurnActive: () => current().engine.isTurnActive(),
    hasZuzuravProgram: () => resolveZuzuravServeBinaryPath(places) !== null,
    desktop: {
      async pickGgufFile() {
        const filters = [{ name: 'GGUF Models', extensions: ['gguf'] }]
        const dialog = { title: 'Import Local GGUF Checkpoint', filters }
        // An empty list gives null through the default. Of several files only the first counts.
        const [file = null] = await desktopShell.dialogs.open(current().windowBus.primaryWindow(), dialog)
        return file
      },
      revealDir: revealInFileManager,
      // A missing file gives false before the shell is asked to open anything.
      openFile: async (file) => existsSync(file) && (await desktopShell.files.openPath(file)) === '',
    },
  })
}

/** Shows the model of this computer at work. */
export function createInferenceHud({ hardware, qwen4 }: LocalServers, current: Current): InferenceHud {
  const hub = new Qwen4TelemetryHub({
    qwen4,
    getSelectedModel: () => current().prefs.selectedModel,
    getHardwareReport: () => hardware.report,
    pushFrame: (frame) => current().windowBus.pushIdeEventToWeb({ kind: 'qwen4_inference_telemetry', frame }),
    // `popout` is declared further down. That works as long as the hub calls this only after both
    // are built; a call from its constructor would throw a ReferenceError.
    onNonQwen4ModelSelected: () => popout.closeIfOpen(),
  })
  const popout = new Popout({
    open: () => createDesktopWindow({ kind: 'additional', ...popoutWindows.inferenceHud }),
    // The two depend on each other: the hub closes the popout, and the popout asks the hub whether
    // it may open.
    mayOpen: () => hub.isQwen4Active(),
    onChange: (poppedOut) => current().windowBus.pushIdeEventToWeb({ kind: 'qwen4_inference_popout', poppedOut }),
  })
  return { hub, popout }
}
