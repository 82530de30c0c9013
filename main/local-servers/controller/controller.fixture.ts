import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { findFreeLocalPort } from '../../base/processes/free-port.ts'
import { openDesktopStore } from '../../base/settings/desktop-store.ts'
import { qwen4Variants } from '../../models/catalogue/qwen4-variants.ts'
import { hardwareReport } from '../../models/hardware/hardware-report.ts'
import { openModelLibrary } from '../../models/model-library.ts'
import type { StoreTransfers } from '../../models/store/model-transfers.ts'
import { ModelPlaces } from '../../models/store/stored-model.ts'
import { writeVerifiedManifest } from '../../models/store/verified-manifest.ts'
import { createStopOtherServers } from '../exclusivity.ts'
import { Qwen4LocalSupervisor } from '../qwen4/supervisor.ts'
import { writeServerProgram } from '../server-program.fixture.ts'
import { QuorlixLocalModelManager } from '../zuzurav/local-model-manager.ts'
import { QuorlixProcessSupervisor } from '../zuzurav/process-supervisor.ts'
import { KnownHardware } from './known-hardware.ts'
import { LocalModelController } from './local-model-controller.ts'
import { servedModelName } from './snapshot/variant-view.ts'
import { ZuzuravServer } from './zuzurav-server.ts'

export interface Circumstances {
  readonly prefs?: Partial<DesktopPrefs>
  readonly transfers?: Partial<Omit<StoreTransfers, 'download'>> & {
    readonly download?: (id: string) => Promise<unknown>
  }
  /** Of an NVIDIA card. */
  readonly vramGB?: number
  /** Before that nobody knows the hardware. */
  readonly probing?: Promise<void>
}

/**
 * A controller on a computer with two servers that answer, but have no models: a Qwen4 with the quantization Q4_K_M fails
 * every test, and a file of one byte is being loaded until another takes its place. `turn.isActive` says whether an agent
 * works.
 */
export async function startController({ prefs = {}, transfers, vramGB = 80, probing }: Circumstances = {}) {
  const homeDir = mkdtempSync(path.join(tmpdir(), 'controller-'))
  // Uses nothing from the surrounding scope, and gets even `fs` through `process`, since it is
  // handed over to become a program of its own.
  const qwen4Program = writeServerProgram(path.join(homeDir, 'quorlix-qwen4-serve'), (flags) => {
    const isSlow = () => process.getBuiltinModule('node:fs').statSync(flags['--model']!).size === 1
    // Settled before the loop: a server that began with the one-byte file reports false even after
    // the file has been replaced.
    const takes_tools = !isSlow()
    // Blocks on purpose until the file no longer has exactly one byte. `putFile(file, 1)` holds
    // the server here, and a second `putFile(file)` with the usual 5 bytes lets it go on.
    while (isSlow()) {}
    return {
      ok: true,
      engine: 'test',
      ctx: Number(flags['--ctx-size']),
      model: flags['--model'],
      takes_tools,
      passed: !flags['--model']?.includes('Q4_K_M'),
    }
  })
  const zuzuravProgram = writeServerProgram(path.join(homeDir, 'quorlix-zuzurav-serve'), (flags) => ({
    status: 'ok',
    engine: 'quorlix-cuda',
    model: flags['--model']?.split('/').at(-1),
  }))
  const env = { VX_QUORLIX_QWEN4_BIN: qwen4Program, VX_QUORLIX_QWEN4_KERNELS: qwen4Program }
  const places = { platform: 'linux', arch: 'x64', env, homeDir } as const

  const settings = openDesktopStore(':memory:')
  // The prefs of the test come last, so they can turn prewarming on again.
  settings.savePrefs({ localModelPrewarm: false, ...prefs })
  const getPrefs = () => settings.getPrefs()
  const secret = () => ({ load: () => null, save() {}, clear() {} })
  const { store, swarm } = openModelLibrary({ places, getPrefs, secret, warn() {} })
  // Changes the store's own transfers in place, so whoever holds that object gets the replacements
  // too. Methods that the test doesn't give stay as they are.
  Object.assign(store.transfers, transfers)
  const machine = { places, binaryPath: qwen4Program, systemRamMB: 131_072, freeDiskBytes: 0 }
  const found = { ok: true, backend: 'cuda', gpuVramTotalMB: vramGB * 1024, probeError: null } as const
  // A promise that is still pending keeps the hardware unknown until the test resolves it; without
  // one the report comes straight away.
  const hardware = new KnownHardware(async () => {
    await probing
    return hardwareReport(machine, found)
  })
  // The type is written out because `getModelName` refers to `qwen4` within its own initialiser,
  // where it can't be inferred. The callback must not run before the constructor has returned.
  const qwen4: Qwen4LocalSupervisor = new Qwen4LocalSupervisor({
    places,
    getPrefs,
    variants: qwen4Variants,
    logger,
    getHardwareVerdict: () => null,
    getModelName: () => servedModelName(qwen4.resolvePaths(), store),
    defaultPort: await findFreeLocalPort(),
  })
  // Only the first port is known to be free; the nine after it are there to fall back on. With
  // 5000 the range is 5000 to 5009.
  const firstPort = await findFreeLocalPort()
  const manager = new QuorlixLocalModelManager({
    store,
    hardware,
    getPrefs,
    activeVariantId: 'zuzurav-2-mini',
    supervisor: new QuorlixProcessSupervisor({
      homeDir,
      env: {},
      portRange: [firstPort, firstPort + 9],
      findProgram: () => ({ binaryPath: zuzuravProgram, kernelsPath: null }),
    }),
  })
  const zuzurav = new ZuzuravServer({ manager, hardware, getPrefs })
  const pushed: LocalModelSnapshot[] = []
  // Set `turn.isActive`, and the fields of `choose` below, on these very objects: the callbacks
  // look them up at each call and would miss a replacement.
  const turn = { isActive: false }
  const choose: { file: string | null; deletes: boolean } = { file: null, deletes: false }
  const models = new LocalModelController({
    store,
    swarm,
    hardware,
    qwen4,
    zuzurav,
    getPrefs,
    logger,
    stopOthers: createStopOtherServers({
      zuzurav: () => zuzurav.stop(),
      qwen4: () => qwen4.stop(),
      ergo: async () => {},
    }),
    savePrefs: (patch) => settings.savePrefs(patch),
    pushSnapshot: (snapshot) => pushed.push(snapshot),
    isTurnActive: () => turn.isActive,
    hasZuzuravProgram: () => true,
    desktop: {
      // One switch answers both questions, and the default refuses.
      confirmDelete: async () => choose.deletes,
      confirmReplace: async () => choose.deletes,
      revealDir: async () => true,
      openFile: async () => false,
      pickGgufFile: async () => choose.file,
      pickTorrentFile: async () => null,
      pickPublishFiles: async () => [],
    },
  })
  // The order matters: the controller closes first, then the servers stop, and only then does the
  // directory go that holds their programs and models.
  onTestFinished(async () => {
    models.close()
    await Promise.all([qwen4.stop(), zuzurav.stop()])
    rmSync(homeDir, { recursive: true })
  })
  /** Puts a file there as a person would. The server of Qwen4 takes it from `.vantrel`. */
  const putFile = (file: string, size = 5) => {
    const place = path.join(homeDir, file)
    mkdirSync(path.dirname(place), { recursive: true })
    writeFileSync(place, 'model')
    // Cuts or stretches the five bytes just written: size 1 leaves a single byte, and a larger
    // size is filled up with zeros, so big models need no real content.
    truncateSync(place, size)
  }
  return {
    choose,
    models,
    pushed,
    qwen4,
    turn,
    settings,
    // Being async, it turns an unknown method name into a rejected promise instead of throwing at
    // the caller.
    invoke: async (method: string, params = {}) => models.invokes[method]!(params),
    // Qwen4 first, then Zuzurav.
    states: () => [qwen4.getServerSnapshot().state, zuzurav.getServerSnapshot().state],
    putFile,
    /** Puts a Zuzurav there, with what a check leaves beside it. */
    async putZuzurav() {
      const model = new ModelPlaces(store.rootDir).variant('zuzurav-2-mini')
      // `putFile` joins its argument to `homeDir`, hence the relative path. The file gets the full
      // size that the catalogue expects, and the manifest is written only after it.
      putFile(path.relative(homeDir, model.files[0]!.path), model.expectedBytes)
      await writeVerifiedManifest(model, ['0'])
    },
  }
}

/**
 * May stand below its use, since it is read only when `startController` is called, after the
 * module has loaded.
 */
const logger = { info() {}, warn() {} }
