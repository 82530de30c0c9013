/*
 * Drives a smoke run from the loaded window to the exit code. `playThrough` prepares the engine
 * and models, probes the page, plays the scenarios that are switched on, and gathers named checks
 * that `judge` reduces to `ok` and `failed`. The steps share one page and run strictly one after
 * another, since each may change what the page shows. A failed check still yields a full record,
 * whereas a thrown error ends the run with an error line in its place. Both ways lead to exit code
 * 1.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { redactSecrets } from '#shared/text/redact.ts'
import type { SmokeEnv } from '../../base/env/smoke-env.ts'
import { qwen4ServePlatformSpec } from '../../local-servers/qwen4/platform.ts'
import { resolveZuzuravServeBinaryPath } from '../../models/catalogue/server-programs.ts'
import { locateSwarmBinary } from '../../models/swarm/locate-helper.ts'
import { checkIsolation, isIsolated } from './isolation.ts'
import { judge } from './judge.ts'
import { evaluatePackagedQuorlixSmoke } from './packaged-engine.ts'
import { checkComposer, probePage } from './probe-page.ts'
import { askErgo, askFireworks, askSubq, hasErgoRead } from './provider-turns.ts'
import { runAgentTavikSmoke } from './scenarios/agent-tavik.ts'
import { runDictationSmoke } from './scenarios/dictation.ts'
import { runFastPathSmoke } from './scenarios/fast-path.ts'
import { runQwen4ProbeSmoke } from './scenarios/qwen4.ts'
import { runSplitRoutingSmoke } from './scenarios/split-routing.ts'
import { runSurgicalLoraSmoke } from './scenarios/surgical-lora.ts'
import { runSwarmLiveSmoke } from './scenarios/swarm.ts'
import { runTBenchSmoke } from './scenarios/tbench.ts'
import { playVoice } from './scenarios/voice.ts'
import type { SmokeHost } from './smoke-host.ts'
import { SmokePage } from './smoke-page.ts'

/** A page that takes longer to load is looked at as it is. */
const longestLoadMs = 30_000

/**
 * Plays through what the program can do, as the switches say, and writes in one line whether it works: the record behind
 * `VX_SMOKE_RESULT`, or why there is none behind `VX_SMOKE_ERROR`. Gives the exit code.
 */
export async function runSmokeScenarios(
  host: SmokeHost,
  window: ShellWindow | null,
  switches: SmokeEnv,
): Promise<0 | 1> {
  try {
    // Thrown inside the `try` so that a missing window is logged and printed like other failures.
    if (!window) throw new Error('There is no window.')
    const record = await playThrough(host, window, switches)
    // JSON escapes line breaks inside strings, which keeps the record on a single line for whoever
    // searches the output for the prefix.
    const line = `VX_SMOKE_RESULT ${JSON.stringify(record)}`
    host.logger.info('smoke', line)
    await write(process.stdout, line)
    return record.ok ? 0 : 1
  } catch (error) {
    // The stack is preferred because it shows where the run broke off. Redaction covers the
    // finished text, before it reaches either the log or stderr.
    const line = redactSecrets(`VX_SMOKE_ERROR ${error instanceof Error ? (error.stack ?? error.message) : error}`)
    host.logger.error('smoke', line)
    await write(process.stderr, line)
    return 1
  }
}

/** The process ends soon, and what still waits in a pipe would be lost. */
const write = (stream: NodeJS.WriteStream, line: string) =>
  new Promise<void>((resolve) => stream.write(`${line}\n`, () => resolve()))

/** `ok` tells whether everything works, and `failed` names what doesn't. */
async function playThrough(host: SmokeHost, window: ShellWindow, switches: SmokeEnv) {
  await loaded(window.page)
  // The engine is started and the hardware probed before the page is asked anything; otherwise the
  // probe below could read a model snapshot from before the hardware was known.
  await host.engine.start()
  await host.localModels.ensureProbed()
  await host.localModels.lookAgain() // tells the page

  const { hardware, places, qwen4 } = host.localServers
  const hasQwen4 = qwen4ServePlatformSpec(places.platform, places.arch) !== null
  const page = new SmokePage(window)
  // These two are taken out so that spreading `probe` into the record doesn't print them whole.
  // The record carries a few chosen fields of them instead.
  const { initialState, localModel, ...probe } = await probePage(page)
  // Null means that the switch is off. The answers of Subq, Fireworks and the voice run go into
  // the record without a check of their own, so they don't change the exit code; Ergo's and the
  // isolation report do have one.
  const subqE2E = switches.subq ? await askSubq(page) : null
  const fireworksE2E = switches.fireworks ? await askFireworks(page) : null
  const ergoLocalE2E = switches.ergoLocal ? await askErgo(page, host.activeCwd) : null
  const voiceE2E = switches.voice ? await playVoice(page, switches.voiceCoding) : null
  const isolationE2E = switches.isolation ? await checkIsolation(page) : null
  // Comes after the turns above and before the scenarios below, because it expects a page on which
  // no job is shown.
  const composerUxCheck = await checkComposer(page, hasQwen4)
  const { surgicalLoraScreenshotDir, surgicalLoraSourcePath } = switches
  const adapter = { screenshotDir: surgicalLoraScreenshotDir, sourcePath: surgicalLoraSourcePath }
  // The keys serve twice, as fields of the record and as names of checks, so renaming one changes
  // both. The calls run in the order written. A scenario added here is judged without further
  // work, provided its record has `ok`.
  const scenarios = {
    qwen4LocalE2E: switches.qwen4Local ? await runQwen4ProbeSmoke(host, page, switches.qwen4ScreenshotDir) : null,
    swarmUiE2E: switches.swarmUi ? await runSwarmLiveSmoke(host, page, switches.swarmScreenshotDir) : null,
    agentTavikProgrammaticE2E: switches.agentTavik ? await runAgentTavikSmoke(host, page) : null,
    agentTavikFastPathE2E: switches.fastPath ? await runFastPathSmoke(host, page) : null,
    agentTavikSplitRoutingE2E: switches.splitRouting
      ? await runSplitRoutingSmoke(host, page, switches.splitHost)
      : null,
    agentTavikTBenchE2E: switches.tbench ? await runTBenchSmoke(host, page, switches) : null,
    surgicalLoraE2E: switches.surgicalLora ? await runSurgicalLoraSmoke(host, page, adapter) : null,
    dictationE2E: switches.dictation ? await runDictationSmoke(host, page) : null,
  }

  const localModelPresent = localModel !== null
  // `probe` brings the model flags that the evaluation reads, such as `localModelInModels`. A run
  // without a repository root counts as packaged, and just the exact value `1` skips the engine.
  const engine = evaluatePackagedQuorlixSmoke({
    ...probe,
    platform: places.platform,
    arch: places.arch,
    resourcesPath: places.resourcesPath,
    localModelPresent,
    isPackaged: places.repoRoot === undefined,
    skipQuorlix: places.env.VX_SKIP_QUORLIX === '1',
    localModelHardware: localModel?.hardware ?? null,
    hardwareReport: hardware.report,
    resolvedBinaryPath: resolveZuzuravServeBinaryPath(places),
  })
  const qwen4Paths = qwen4.resolvePaths()
  // Read after the scenarios, so the count can include shell commands they ran; the check below
  // wants it to be 0.
  const { shellSandboxWraps } = host.engine.getHarnessDiagnostics()

  // Something that was switched off passes, because its record is null. If `swarmUiE2E` comes back
  // with `ok: false`, `failed` is `["swarmUiE2E"]`, `ok` is false and the process exits with 1.
  // The Qwen4 row is demanded just where the platform supports that model.
  const checks = {
    page: probe.hostAttr === 'desktop-shell' && probe.hasBridge && probe.appChildren > 0 && initialState !== null,
    answers: probe.ideOk && probe.dirOk && probe.permsOk && probe.mcpOk && probe.wtOk && probe.voiceOk,
    providers: probe.subqOk && probe.subqInModels && probe.fireworksOk && probe.fireworksModelInModels,
    localEngine: engine.ok,
    ergoLocal: ergoLocalE2E === null || (probe.ergoLocalInModels && hasErgoRead(ergoLocalE2E)),
    isolation: isolationE2E === null || isIsolated(isolationE2E),
    composer:
      composerUxCheck.hasVxModelTrigger &&
      !composerUxCheck.hasDuplicateAppModelTrigger &&
      composerUxCheck.hasCwdTrigger &&
      !composerUxCheck.hasIdleJobsStrip &&
      !composerUxCheck.hasIdleJobsHeaderPill &&
      (composerUxCheck.hasQwen4PickerRow || !hasQwen4),
    unconfinedShell: shellSandboxWraps === 0,
    ...Object.fromEntries(Object.entries(scenarios).map(([name, record]) => [name, record === null || record.ok])),
  }
  // The order of the spreads matters: a later field named `ok` or `failed` would replace the
  // verdict. Null stands in for missing values because JSON leaves out undefined fields, and
  // readers would then not find the key.
  return {
    ...judge(checks),
    isPackaged: places.repoRoot === undefined,
    os: initialState?.os ?? null,
    channel: initialState?.channel ?? null,
    version: initialState?.version ?? null,
    appVersionLabel: initialState?.appVersionLabel ?? null,
    ...probe,
    subqE2E,
    fireworksE2E,
    ergoLocalE2E,
    voiceE2E,
    isolationE2E,
    composerUxCheck,
    ...scenarios,
    qwen4SidecarBinaryPath: qwen4Paths.binaryPath,
    qwen4Installed: qwen4Paths.installed,
    shellSandboxWraps,
    localModelPresent,
    quorlixSidecarPresent: engine.quorlixSidecarPresent,
    quorlixProbeOk: engine.quorlixProbeOk,
    quorlixBinaryPath: engine.resolvedBinaryPath,
    quorlixKernelsPath: engine.bundledKernelsPath,
    swarmBinaryPath: locateSwarmBinary(places)?.binaryPath ?? null,
    swarmSeeding: host.localModels.buildSnapshot().swarmSeeding ?? null,
    localModel: localModel && { activeVariantId: localModel.activeVariantId, hardware: localModel.hardware },
    clientReady: true,
  }
}

/** Its event may be over by now, so the page is asked. */
async function loaded(page: ShellPage): Promise<void> {
  // Asks before it waits, so a loaded page costs no delay. Otherwise it looks again about every 50
  // ms, at most some 600 times in 30 seconds, and then returns without an error; the checks show
  // what was missing.
  for (const end = Date.now() + longestLoadMs; page.isLoading() && Date.now() < end; ) await wait(50)
}
