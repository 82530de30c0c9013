/*
 * Turns calls from pages into requests to the signer, the compositor and the VM monitor. Values
 * from a call are checked and bounded here before a client sees them. Unusable ones come back as
 * ok false with an error, while a service that fails rejects the call. Clients are made anew for a
 * call from the shared options, so no connection or state is kept between calls here.
 */
import { signerDomains, type VmmOrder } from '#shared/contracts/vantrel-os.ts'
import type { VantrelOsCalls } from '#shared/ipc/calls/vantrel-os.ts'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Feature } from '../../../host/feature.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import { VantrelOsCompositorClient } from './compositor.ts'
import { readVantrelOsHostConfig } from './detect.ts'
import { VantrelOsSignerClient } from './signer.ts'
import { collectVantrelOsStatus, type VantrelOsOptions } from './status.ts'
import { VantrelOsVmmClient } from './vm-monitor.ts'

const longestScope = 128
const longestName = 64
const longestTokenSeconds = 3600

/** What the program can do with the services of Vantrel OS, where it runs on that. */
export const vantrelOs = (options: VantrelOsOptions = {}): Feature => ({
  invokes: vantrelOsInvokes(() => options),
  // Reads the detection alone and asks no service. A failure is logged and reported as null, so it
  // does not spoil the rest of the diagnostics.
  async diagnostics() {
    const report = await readVantrelOsHostConfig(options.env, options.paths).catch((error) => {
      logNonFatalError('desktop/runtime-factory', error, 'diagnostics-detect-os')
      return null
    })
    return { vantrelOs: report }
  },
})

/**
 * The function above uses this constant although it is defined later; that works because it is
 * read when the function is called, after the module has loaded.
 */
const vantrelOsInvokes = invokeFamily<VantrelOsCalls, VantrelOsOptions>({
  'vantrel-os:status': async (options) => ({ status: await collectVantrelOsStatus(options) }),

  'vantrel-os:signer-pubkey': (options) => signer(options).pubkey(),

  async 'vantrel-os:signer-mint-session'(options, { domain, grantEpoch, scope, ttlSeconds }) {
    const wantedScope = trimmedTextOf(scope) ?? 'desktop'
    if (wantedScope.length > longestScope || hasLineBreak(wantedScope)) return refuse('Invalid session token scope.')
    const client = signer(options)
    // Without a whole number as epoch this costs an extra request: the signer's present epoch has
    // to be known before the token can be asked for.
    const wantedEpoch = Number.isInteger(grantEpoch) ? numberOf(grantEpoch) : (await client.pubkey()).current_epoch
    return client.mintSessionToken({
      domain: signerDomains.find((known) => known === domain) ?? 'host_session',
      scope: wantedScope,
      ttlSeconds: Math.min(longestTokenSeconds, Math.max(1, Math.trunc(numberOf(ttlSeconds) ?? 300))),
      grantEpoch: wantedEpoch,
    })
  },

  async 'vantrel-os:compositor-info'(options) {
    const info = await compositor(options).info()
    return { ok: info.type === 'info', info, error: info.code }
  },

  async 'vantrel-os:compositor-list'(options) {
    const { code, session, type, windows } = await compositor(options).list()
    return { ok: type === 'windows', session, windows, error: code }
  },

  'vantrel-os:vmm-list-runs'(options, said) {
    const stateDir = trimmedTextOf(said.stateDir) ?? options.vmmStateDir
    return hasLineBreak(stateDir) ? refuse('Invalid stateDir.') : vmm(options).listRuns({ stateDir })
  },

  'vantrel-os:vmm-order-run'(options, said) {
    const [runId, tool] = [nameOf(said.runId), nameOf(said.tool)]
    if (!runId) return refuse('vantrel-os:vmm-order-run requires a valid runId.')
    if (!tool) return refuse('vantrel-os:vmm-order-run requires a valid tool.')
    // Held together so that one check covers all four. The command, path, content and message stay
    // out of it, since they may span several lines and reach the program as single arguments.
    const places = {
      stateDir: trimmedTextOf(said.stateDir) ?? options.vmmStateDir,
      vmId: trimmedTextOf(said.vmId),
      unixSock: trimmedTextOf(said.unixSock),
      host: trimmedTextOf(said.host),
    }
    if (Object.values(places).some(hasLineBreak)) return refuse('Invalid control characters in VMM run parameters.')
    const order: VmmOrder = {
      runId,
      tool,
      ...places,
      cid: numberOf(said.cid),
      port: numberOf(said.port),
      cmd: textOf(said.cmd),
      path: textOf(said.path),
      content: textOf(said.content),
      message: textOf(said.message),
      idempotent: said.idempotent === true,
      vmRamGb: numberOf(said.vmRamGb),
      vmCpus: numberOf(said.vmCpus),
    }
    return vmm(options).orderRun(order)
  },

  'vantrel-os:vmm-read-run-events'(options, said) {
    const runId = nameOf(said.runId)
    if (!runId) return refuse('vantrel-os:vmm-read-run-events requires a valid runId.')
    return vmm(options).readRunEvents({ runId, stateDir: trimmedTextOf(said.stateDir) })
  },

  'vantrel-os:vmm-stop-run'(options, said) {
    const runId = nameOf(said.runId)
    if (!runId) return refuse('vantrel-os:vmm-stop-run requires a valid runId.')
    return vmm(options).stopRun({ runId, stateDir: trimmedTextOf(said.stateDir) })
  },
})

const signer = ({ paths, ...options }: VantrelOsOptions) =>
  new VantrelOsSignerClient({ ...options, socketPath: paths?.signerSocketPath })

const compositor = ({ paths, ...options }: VantrelOsOptions) =>
  new VantrelOsCompositorClient({ ...options, socketPath: paths?.compositorSocketPath })

/**
 * Whatever is unset stays undefined, so the client falls back to the environment and to its own
 * time limit.
 */
const vmm = ({ env, paths, vmmStateDir, vmmTimeoutMs }: VantrelOsOptions) =>
  new VantrelOsVmmClient({ env, binaryPath: paths?.vmmBinaryPath, stateDir: vmmStateDir, timeoutMs: vmmTimeoutMs })

const refuse = (error: string) => ({ ok: false, error })

/**
 * Missing text passes, which lets optional fields through. The NUL character is included because
 * Node does not accept it in a program's arguments.
 */
const hasLineBreak = (text = '') => /[\r\n\0]/.test(text)

/**
 * Length is measured after trimming: " r1 " becomes "r1", 64 characters pass and 65 give
 * undefined, which the callers turn into a refusal.
 */
function nameOf(value: unknown): string | undefined {
  const name = trimmedTextOf(value)
  return name && name.length <= longestName && !hasLineBreak(name) ? name : undefined
}
