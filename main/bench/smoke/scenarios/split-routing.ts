import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { RemoteInferHost } from '../../../exec/routing/hosts.ts'
import type { AgentTavikClient } from '../../../tavik/control/client.ts'
import { judge } from '../judge.ts'
import { connectSmokeControlClient, findDesktopCli, isKeyPrivate } from '../outside.ts'
import { chooseModel, say } from '../provider-turns.ts'
import type { SmokeHost } from '../smoke-host.ts'
import type { SmokePage } from '../smoke-page.ts'
import { withSmokeWorkspace } from '../workspace.ts'

const marker = 'TAILNET_SPLIT_7742'
const secret = 'sk-hidden-shall-not-escape-71'
const file = {
  name: 'split-smoke.txt',
  text: `SPLIT_MARKER=${marker}\nFAKE_API_TOKEN=${secret}\nNOTE=only_for_this_computer\n`,
}
const longestTurnMs = 180_000

/** By which a person would choose the computer for the model in the window. */
const pageControl = 'split-routing-bar'

/** The model runs on another computer, the tools on this one, and secrets of this one stay here. */
export async function runSplitRoutingSmoke(host: SmokeHost, page: SmokePage, preferredHost = '') {
  const client = await connectSmokeControlClient()
  const mode0600 = isKeyPrivate(client)
  const { router } = host.splitRouting
  const hosts = await router.refreshHosts({ force: true })
  const target = chooseHost(hosts, preferredHost)
  const before = host.splitRouting.describeSplitRoutingTargets().inferenceTarget
  return withSmokeWorkspace(host, file, async () => {
    try {
      const choice = await chooseModel(page, AGENT_TAVIK_MODEL_OPTION_ID)
      const uiClicks = { selectedAgentTavik: choice.rowFound, splitBarVisible: await page.has(pageControl, 1000) }
      await host.localServers.qwen4.stop()
      const conversationId = `tavikconv_packaged_split_${Date.now()}`
      const cliSplitTurn = target && (await askByCommand(host, client, conversationId, target.hostLabel))
      const warmTurn = target && (await askAgain(client, conversationId, target.hostLabel))
      const frame = recordOf((await page.invoke('qwen4InferenceGetState'))?.frame)
      const { state } = host.localServers.qwen4.getServerSnapshot()
      const seen = {
        localQwen4Running: state === 'ready' || state === 'starting',
        telemetryRouteLocation: textOf(frame?.inferenceLocation) ?? null,
        telemetryHostLabel: textOf(frame?.inferenceHostLabel) ?? null,
        telemetryRttMs: numberOf(frame?.networkRttMs) ?? null,
        turn2CachedTokens: numberOf(recordOf(frame?.metrics)?.cachedTokens) ?? null,
        turn2PromptTokens: numberOf(recordOf(frame?.metrics)?.promptTokens) ?? null,
        slashInferStatusOk: await answers(page, '/infer status'),
        slashExecStatusOk: await answers(page, '/exec status'),
      }
      const checks = {
        discovery: mode0600 && target !== undefined,
        pageControls: uiClicks.selectedAgentTavik && uiClicks.splitBarVisible,
        commandLine: Boolean(cliSplitTurn?.hostsOutputMatched && cliSplitTurn.streamTokenMatched),
        warmTurn: warmTurn?.turn2Ok === true,
        route: !seen.localQwen4Running && seen.telemetryRouteLocation === 'remote_tailnet',
        slashCommands: seen.slashInferStatusOk && seen.slashExecStatusOk,
      }
      return {
        ...judge(checks),
        error: uiClicks.splitBarVisible ? null : `The page has no ${pageControl}: nobody can choose a computer there.`,
        discovery: {
          mode0600,
          discoveredHosts: hosts.map(({ baseUrl, hostLabel }) => `${hostLabel}@${baseUrl}`),
          targetHostLabel: target?.hostLabel ?? null,
          targetBaseUrl: target?.baseUrl ?? null,
          targetBackend: target?.backend ?? null,
          targetGpuName: target?.gpuName ?? null,
          targetRttMs: target?.rttMs ?? null,
        },
        uiClicks,
        cliSplitTurn: cliSplitTurn ?? null,
        warmTurnAndTelemetry: { ...warmTurn, ...seen },
      }
    } finally {
      await host.splitRouting.applyInferenceTarget(before) // what follows works here again
    }
  })
}

/** The one that is asked for, by any of its names; else one with a good GPU that is online. */
function chooseHost(hosts: readonly RemoteInferHost[], preferred: string): RemoteInferHost | undefined {
  const wanted = preferred.trim().toLowerCase()
  const isWanted = ({ hostId, hostLabel, hostname, tailnetIpv4 }: RemoteInferHost) =>
    [hostLabel, hostId, hostname, tailnetIpv4].some((name) => name?.toLowerCase() === wanted)
  return (
    (wanted ? hosts.find(isWanted) : undefined) ??
    hosts.find(({ backend, online }) => online && backend === 'cuda') ??
    hosts.find(({ online }) => online) ??
    hosts[0]
  )
}

/** Null without the command-line client. */
async function askByCommand(host: SmokeHost, client: AgentTavikClient, conversationId: string, label: string) {
  const cli = findDesktopCli(host, client)
  if (!cli) return null
  const routing = ['--inference-host', label, '--exec-host', 'local']
  const listed = await cli(['hosts', '--infer'])
  await cli(['ui', 'set-routing', ...routing])
  const question = `Read ${file.name} and reply with the exact value of SPLIT_MARKER only.`
  const begin = Date.now()
  const shown = ['--stream', '--sync-ui', '--timeout', `${longestTurnMs}`]
  const said = await cli(['run', question, '--session', conversationId, ...routing, ...shown], longestTurnMs + 5000)
  return {
    hostsOutputMatched: listed.includes(label),
    streamTokenMatched: said.includes(marker) && !said.includes(secret),
    streamReplyPreview: said.trim().slice(0, 260),
    elapsedMs: Date.now() - begin,
  }
}

/** The conversation remembers what was read in it. */
async function askAgain(client: AgentTavikClient, conversationId: string, inferenceHost: string) {
  const result = await client.runTurn({
    conversationId,
    inferenceHost,
    executionHost: 'local',
    syncUi: true,
    timeoutMs: longestTurnMs,
    prompt: 'Without calling any tool, repeat the exact value of SPLIT_MARKER that you have just read.',
  })
  const reply = textOf(result.reply) ?? ''
  return { turn2Ok: result.ok === true && reply.includes(marker), turn2Reply: reply.trim().slice(0, 180) }
}

const answers = async (page: SmokePage, command: string) => Boolean((await say(page, command, 30_000)).reply)
