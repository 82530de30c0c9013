import { domainToUnicode } from 'node:url'
import { Effect } from 'effect'
import type { EngineSessionMessage, PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { readToolOutputFile, taintSourcesIn } from '../core/tool-results.ts'
import { rootOf } from '../session/subagents.ts'
import type { EffectOfCall } from './effects-of-call.ts'

/** Also `host.test:path`, as `scp` and git write it. */
const address =
  /(?<![\p{L}\p{M}\w.-])(?:https?:\/\/)?(?:[\p{L}\p{M}\w-]+\.)+[\p{L}\p{M}\w-]+(?::\d+(?=\/))?(?:\/[^\s'"`<>|;\\)]*|:[^\s'"`<>|;\\)]+)|\bhttps?:\/\/[^\s'"`<>|;\\)]+/giu
/** In an address: text can stand there. A letter is one in any script. */
const roomForText = /\?.|(?:[\w%+]|\P{ASCII}){25}/u

const carriesText: EffectOfCall = {
  effect: 'leaves',
  reason: 'The address can carry text of this chat to a server that a page has named.',
}

/**
 * A page may tell an agent to put the project's text into an address of its server. Its links are harmless: whoever wrote
 * them didn't know the text.
 */
export async function ofForeignAddresses(
  harness: HarnessPluginContext,
  { action, resources, sessionID }: PermissionEvaluateEvent,
): Promise<readonly EffectOfCall[]> {
  if (action !== 'webfetch' && !isShellTool(action)) return []
  const named = resources.flatMap((resource) => resource.match(address) ?? [])
  const places = named.flatMap((place) => {
    const url = URL.parse(/^https?:/i.test(place) ? place : `https://${withSlash(place)}`)
    return url ? { host: url.hostname, way: asWritten(url.pathname + url.search) } : []
  })
  const roomy = places.filter(({ host, way }) => roomForText.test(host + way))
  if (roomy.length === 0) return []
  const { naming, vouching } = await textsOf(harness, sessionID)
  const isCarrying = ({ host, way }: (typeof places)[number]) => {
    const server = /^[\d.]+$/.test(host) ? host : host.split('.').slice(-2).join('.')
    /** For `xn--80aswg.example`, too. */
    const names = [server, domainToUnicode(server) || server]
    const parts = [way.slice(1), ...(roomForText.test(host) ? [host] : [])]
    const isVouched = vouching.some((text) => parts.every((part) => text.includes(part)))
    return naming.some((text) => names.some((name) => text.includes(name))) && !isVouched
  }
  return roomy.some(isCarrying) ? [carriesText] : []
}

/** Letters beyond ASCII for `%D0%9C`: people and pages write them either way. */
const asWritten = (address: string) =>
  address.replace(/(?:%[89a-f][\da-f])+/gi, (codes) => {
    try {
      return decodeURIComponent(codes)
    } catch {
      return codes // of an old encoding
    }
  })

const withSlash = (place: string) => place.replace(/^([\w.-]+):(?!\d+\/)\/?/, '$1/')

/** What may have misled the agents of a conversation, and what tells whole addresses: that, and the person's own words. */
async function textsOf({ engine }: HarnessPluginContext, sessionId: string) {
  const [naming, vouching]: [string[], string[]] = [[], []]
  const rootId = await rootOf(engine, sessionId)
  const sessions = new Set([rootId])
  for (const sessionID of sessions) {
    const transcript = await Effect.runPromise(engine.session.context({ sessionID }))
    // What a subagent is told comes from an agent.
    if (sessionID === rootId)
      vouching.push(...transcript.flatMap((message) => (message.type === 'user' ? message.text : [])))
    naming.push(...transcript.flatMap((message) => (message.type === 'synthetic' ? message.text : [])))
    for (const { input, metadata, name, text } of endedCalls(transcript)) {
      // A set that grows while it is walked through.
      const subagentId = name === 'subagent' ? textOf(metadata.sessionID) : undefined
      if (subagentId) sessions.add(subagentId)
      if (taintSourcesIn(metadata).length === 0) continue
      const whole = (await readToolOutputFile({ content: text, metadata })) ?? text
      naming.push(JSON.stringify(input), whole)
      vouching.push(whole)
    }
  }
  return { naming, vouching: vouching.map(asWritten) }
}

const endedCalls = (transcript: readonly EngineSessionMessage[]) =>
  transcript
    .flatMap((message) => (message.type === 'assistant' ? message.content : []))
    .flatMap((part) => {
      if (part.type !== 'tool' || part.state.status !== 'completed') return []
      const { content, input, metadata = {} } = part.state
      const text = content.map((piece) => (piece.type === 'text' ? piece.text : '')).join('\n')
      return [{ name: part.name, input, metadata, text }]
    })
