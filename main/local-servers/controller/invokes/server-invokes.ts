import { mkdir } from 'node:fs/promises'
import type { ModelServerCalls } from '#shared/ipc/calls/local-models.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import type { ModelDesk } from '../model-desk.ts'

/** The servers of the models, and what they run on. */
export const serverInvokes = invokeFamily<ModelServerCalls, ModelDesk>({
  async localModelGetState({ buildSnapshot, ensureProbed, inBackground, lookForServer, swarm }) {
    await ensureProbed()
    inBackground(lookForServer())
    // People put model files into the folder themselves.
    swarm.syncSwarmSeeds()
    // Older pages read the snapshot from the answer itself.
    return { ok: true, ...buildSnapshot() }
  },

  async localModelReprobeHardware({ activeVariant, buildSnapshot, hardware, inBackground, qwen4, servers }) {
    await Promise.all([hardware.probe(), qwen4.lookForServer()])
    const view = buildSnapshot().hardware
    if (view.supported && !view.temporarilyBlocked) inBackground(servers.prewarm())
    return { ok: true, hardware: view, policy: hardware.lastVerdict(activeVariant('qwen4')) }
  },

  localModelServerStart: (desk) => start(desk, false),
  localModelServerRestart: (desk) => start(desk, true),
  /** Only that of Zuzurav; turns may need the other one. */
  async localModelServerStop({ zuzurav }) {
    await zuzurav.stop()
    return { ok: true }
  },

  async localModelRevealDir({ desktop, store: { rootDir } }) {
    await mkdir(rootDir, { recursive: true }).catch((error) => logNonFatalError('desktop/local-model', error, rootDir))
    return { ok: await desktop.revealDir(rootDir), path: rootDir }
  },
  async localModelOpenLog({ buildSnapshot, desktop }) {
    const { logPath: path } = buildSnapshot()
    if (await desktop.openFile(path)) return { ok: true, path }
    return { ok: false, path, error: 'Quorlix server log file has not been created yet.' }
  },
})

/** What is free of the GPU's memory can have changed since the last look. */
async function start({ chosenServer, hardware, servers }: ModelDesk, anew: boolean) {
  await hardware.probe()
  return { ok: true, baseUrl: await servers.start(chosenServer(), { anew }) }
}
