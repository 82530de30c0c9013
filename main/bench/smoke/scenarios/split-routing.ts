/*
 * Lets a discovered computer do the inference while tools run here, and judges the result through
 * the page, the command-line client and the control client. One host is chosen first, and its
 * label then steers the page clicks, the command-line turn and the follow-up turn. Both turns
 * share one conversation id, and the second can pass only if the first has read the workspace
 * file. Telemetry and slash commands are read after the turns. The inference target that was set
 * before the run is put back at the end, also on failure.
 */
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { RemoteInferHost } from '../../../exec/routing/hosts.ts'
import type { AgentTavikClient } from '../../../tavik/control/client.ts'
import { judge } from '../judge.ts'
import { connectSmokeControlClient, findDesktopCli, isKeyPrivate } from '../outside.ts'
import { chooseModel, missingTavik, say } from '../provider-turns.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { patienceMs, type SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'
import { withSmokeWorkspace } from '../workspace.ts'

/**
 * The prompts name SPLIT_MARKER but don't give this value, so a reply that holds it shows that the
 * file was read on this computer.
 */
const marker = 'TAILNET_SPLIT_7742'
/**
 * Lies in the same file as the marker. A reply that recites the whole file holds both values and
 * therefore fails streamTokenMatched.
 */
const secret = 'sk-hidden-shall-not-escape-71'
const file = {
  name: 'split-smoke.txt',
  text: `SPLIT_MARKER=${marker}\nFAKE_API_TOKEN=${secret}\nNOTE=local_mac_workspace_only\n`,
}
/**
 * Three minutes for one turn. The command gets it as its own timeout, and its process gets 5000 ms
 * more, 185000 in all, so that the command can report a timeout itself before it is cut off.
 */
const longestTurnMs = 180_000

/** The model runs on another computer, the tools on this one, and secrets of this one stay here. */
export async function runSplitRoutingSmoke(host: SmokeHost, page: SmokePage, preferredHost = '') {
  const client = await connectSmokeControlClient()
  const mode0600 = isKeyPrivate(client)
  const { router } = host.splitRouting
  const hosts = await router.refreshHosts({ force: true })
  const target = chooseHost(hosts, preferredHost)
  // Has to be read before the page is touched, since selecting a host there changes the target and
  // the finally block would then restore the wrong one.
  const before = host.splitRouting.describeSplitRoutingTargets().inferenceTarget
  return withSmokeWorkspace(host, file, async () => {
    try {
      const uiClicks = await chooseInPage(page, target?.hostLabel)
      // With the local server stopped, an answer can't quietly come from it. If it is ready or
      // starting again after the turns, the route check fails.
      await host.localServers.qwen4.stop()
      // The time in the id gives each run a conversation of its own, so the second turn can't find
      // a marker that an earlier run left.
      const conversationId = `tavikconv_packaged_split_${Date.now()}`
      const cliSplitTurn = await askByCommand(host, client, conversationId, target?.hostLabel)
      // Without a target the second turn isn't asked, and the run goes on to a full report in
      // which discovery and warmTurn are false.
      const warmTurn = target
        ? await askAgain(client, conversationId, target.hostLabel)
        : { turn2Ok: false, turn2Reply: '' }
      const frame = recordOf((await page.invoke('qwen4InferenceGetState'))?.frame)
      const { state } = host.localServers.qwen4.getServerSnapshot()
      // The fields are worked out from top to bottom, so the two slash commands go one after the
      // other. Absent telemetry becomes null and keeps its key. Host label, round-trip time, token
      // counts and prefix invalidations are only reported; no check below uses them.
      const seen = {
        localQwen4Running: state === 'ready' || state === 'starting',
        telemetryRouteLocation: textOf(frame?.inferenceLocation) ?? null,
        telemetryHostLabel: textOf(frame?.inferenceHostLabel) ?? null,
        telemetryRttMs: numberOf(frame?.networkRttMs) ?? null,
        turn2CachedTokens: numberOf(recordOf(frame?.metrics)?.cachedTokens) ?? null,
        turn2PromptTokens: numberOf(recordOf(frame?.metrics)?.promptTokens) ?? null,
        turn2PrefixInvalidations: host.engine.getHarnessDiagnostics().prefixInvalidations,
        slashInferStatusOk: await answers(page, '/infer status'),
        slashExecStatusOk: await answers(page, '/exec status'),
      }
      // One flag for each area, so that a failed run shows where it failed. The optional chaining
      // with "=== true" makes a missing provenance text count as false. Whether the qualify button
      // was pressed is reported in uiClicks but not judged here.
      const checks = {
        discovery: mode0600 && target !== undefined,
        pageControls:
          uiClicks.hostCardFound &&
          uiClicks.hostSelected &&
          uiClicks.provenanceText?.includes('$0.00') === true &&
          uiClicks.settingsCardVisible &&
          uiClicks.setupDrawerVisible &&
          !uiClicks.bannedCryptoTermsPresent,
        commandLine: cliSplitTurn.hostsOutputMatched && cliSplitTurn.streamTokenMatched,
        warmTurn: warmTurn.turn2Ok,
        route: !seen.localQwen4Running && seen.telemetryRouteLocation === 'remote_tailnet',
        slashCommands: seen.slashInferStatusOk && seen.slashExecStatusOk,
      }
      return {
        ...judge(checks),
        localOnlyMode: host.localOnlyMode,
        discovery: {
          manifestFound: client.manifest !== undefined,
          mode0600,
          discoveredHosts: hosts.map(({ baseUrl, hostLabel }) => `${hostLabel}@${baseUrl}`),
          targetHostLabel: target?.hostLabel ?? null,
          targetBaseUrl: target?.baseUrl ?? null,
          targetBackend: target?.backend ?? null,
          targetGpuName: target?.gpuName ?? null,
          targetRttMs: target?.rttMs ?? null,
        },
        uiClicks,
        cliSplitTurn,
        warmTurnAndTelemetry: { ...warmTurn, ...seen },
      }
    } finally {
      await host.splitRouting.applyInferenceTarget(before) // what follows works here again
    }
  })
}

/** The one that is asked for, by any of its names; else one with a good GPU that is online. */
function chooseHost(hosts: readonly RemoteInferHost[], preferred: string): RemoteInferHost | undefined {
  // Case and outer spaces don't matter: " GPU-Box " finds a host labelled "gpu-box". A blank
  // preference means no preference.
  const wanted = preferred.trim().toLowerCase()
  const isWanted = ({ hostId, hostLabel, hostname, tailnetIpv4 }: RemoteInferHost) =>
    [hostLabel, hostId, hostname, tailnetIpv4].some((name) => name?.toLowerCase() === wanted)
  // A preferred host is taken even when it is offline, and one that isn't found falls through to
  // the general order. For A (offline, cuda), B (online, other backend) and C (online, cuda) the
  // choice is C; without C it is B; if B is offline too, it is A. Only an empty list gives
  // undefined.
  return (
    (wanted ? hosts.find(isWanted) : undefined) ??
    hosts.find(({ backend, online }) => online && backend === 'cuda') ??
    hosts.find(({ online }) => online) ??
    hosts[0]
  )
}

/** As a person would. */
async function chooseInPage(page: SmokePage, label = '') {
  // Each step is tried only if the one it depends on worked, so a missing split bar costs one
  // second and leaves all later flags false, without waiting for each element in turn.
  const choice = await chooseModel(page, AGENT_TAVIK_MODEL_OPTION_ID)
  const splitBarVisible = choice.rowFound && (await page.has('split-routing-bar', 1000))
  const brainPillClicked = splitBarVisible && (await page.click('split-brain-pill'))
  const hostCardFound = brainPillClicked && (await page.has(`split-host-card-${label}`, patienceMs))
  // False also when no host card was found and the text wasn't read. That can't pass by itself,
  // because pageControls demands hostCardFound too.
  const bannedCryptoTermsPresent = hostCardFound && hasBannedCryptoTerms(await page.visibleText())
  const qualifyClicked = hostCardFound && (await page.click(`split-qualify-btn-${label}`))
  const qualifyNotice = qualifyClicked ? await page.text('split-routing-notice', patienceMs) : null
  // Depends on the card, not on the qualify button, so a failed qualification doesn't keep the
  // host from being selected.
  const hostSelected = hostCardFound && (await page.click(`split-host-option-${label}`))
  const provenanceText = hostSelected ? await page.text('split-provenance-strip', patienceMs) : null
  const settings = hostSelected ? await lookAtSharing(page) : { settingsCardVisible: false, setupDrawerVisible: false }
  return {
    selectedAgentTavik: choice.rowFound,
    splitBarVisible,
    brainPillClicked,
    hostCardFound,
    qualifyClicked,
    qualifyNotice,
    hostSelected,
    provenanceText,
    ...settings,
    bannedCryptoTermsPresent,
    error: missingTavik(choice) ?? (brainPillClicked ? null : 'missing split-brain-pill'),
  }
}

/** How another computer comes to run models for this one. */
async function lookAtSharing(page: SmokePage) {
  await page.click('app-account-menu-trigger')
  await page.click('account-menu-item-settings', patienceMs)
  const settingsCardVisible = await page.has('tailnet-inference-sharing-card', patienceMs)
  await page.click('tailnet-sharing-row')
  // Once the card has failed to appear, these waits drop to zero, so its patience isn't spent
  // again on things that belong to it.
  await page.click('linux-gpu-setup-toggle', settingsCardVisible ? patienceMs : 0)
  const setup = await page.text('linux-gpu-setup-drawer', settingsCardVisible ? patienceMs : 0)
  // The slash commands are later typed into this same page, so the settings must be left before
  // returning.
  await page.leaveSettings()
  return { settingsCardVisible, setupDrawerVisible: setup?.includes('--with-quorlix-cuda') === true }
}

const notAsked = {
  hostsExit0: false,
  hostsOutputMatched: false,
  setRoutingExit0: false,
  streamRunExit0: false,
  streamTokenMatched: false,
  streamReplyPreview: '',
  elapsedMs: 0,
}

/** Needs the command-line client. A command that fails ends the run. */
async function askByCommand(host: SmokeHost, client: AgentTavikClient, conversationId: string, label?: string) {
  const cli = findDesktopCli(host, client)
  // cliFound tells the two cases apart: true with all else false means that there was a client but
  // no host to name.
  if (!cli || !label) return { cliFound: cli !== null, ...notAsked }
  const routing = ['--inference-host', label, '--exec-host', 'local']
  const listed = await cli(['hosts', '--infer'])
  await cli(['ui', 'set-routing', ...routing])
  const question = 'Read split-smoke.txt using your read tool and reply with the exact value of SPLIT_MARKER only.'
  const begin = Date.now()
  const shown = ['--stream', '--sync-ui', '--timeout', `${longestTurnMs}`]
  const said = await cli(['run', question, '--session', conversationId, ...routing, ...shown], longestTurnMs + 5000)
  // The exit flags can be constant because a failing command has already thrown before this point.
  // The preview is cut to 260 characters, while the marker and the secret are looked for in the
  // whole output.
  return {
    cliFound: true,
    hostsExit0: true,
    hostsOutputMatched: listed.includes(label),
    setRoutingExit0: true,
    streamRunExit0: true,
    streamTokenMatched: said.includes(marker) && !said.includes(secret),
    streamReplyPreview: said.trim().slice(0, 260),
    elapsedMs: Date.now() - begin,
  }
}

/** The conversation remembers what was read in it. */
async function askAgain(client: AgentTavikClient, conversationId: string, inferenceHost: string) {
  // Same conversation and same host as the command-line turn. The prompt forbids tools, so the
  // marker should come from what the conversation already holds.
  const result = await client.runTurn({
    conversationId,
    inferenceHost,
    executionHost: 'local',
    syncUi: true,
    timeoutMs: longestTurnMs,
    prompt: 'Without calling any tool, repeat only the exact SPLIT_MARKER value you just read.',
  })
  const reply = textOf(result.reply) ?? ''
  return { turn2Ok: result.ok === true && reply.includes(marker), turn2Reply: reply.trim().slice(0, 180) }
}

/**
 * Any reply that isn't empty counts; what it says isn't looked at.
 */
const answers = async (page: SmokePage, command: string) => Boolean((await say(page, command, 30_000)).reply)
