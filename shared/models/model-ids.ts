/**
 * The names under which a model is chosen: option ids of the settings, short names that people type and names that
 * older settings hold. Every test takes any of them, in any letter case, with blanks around.
 */

export const AGENT_TAVIK_MODEL_OPTION_ID = 'agent-tavik/agent-tavik'
/** Zuzurav 2 Mini on this machine. */
export const LOCAL_MODEL_OPTION_ID = 'quorlix/zuzurav-2-mini'
export const QWEN4_LOCAL_MODEL_OPTION_ID = 'quorlix/qwen4-35b-a3b'
export const ERGO_LOCAL_MODEL_OPTION_ID = 'quorlix/ergo-e32-maya-s'
/** Zozi 1.1R on a server of the person's own. */
export const ERGO_MODEL_OPTION_ID = 'quorlix/ergo-1.1t'
export const SUBQ_MODEL_OPTION_ID = 'subq/subq-savant-latest'
export const FIREWORKS_MODEL_OPTION_ID = 'fireworks/deepseek-v4p1-flash-1017-ultrafast'
/** What the Fireworks model is called in requests. */
export const FIREWORKS_WIRE_MODEL = 'accounts/fireworks/routers/deepseek-v4p1-flash-1017-ultrafast'

type ModelId = string | null | undefined

export function isAgentTavikModelId(id: ModelId): boolean {
  const name = plain(id)
  return ['tavik', 'vx:tavik', 'agent-tavik', 'agent tavik'].includes(name) || name.startsWith('agent-tavik/')
}

export function isQwen4ModelId(id: ModelId): boolean {
  const name = without('qwen/', without('quorlix/', plain(id)))
  return (
    ['qwen4-35b-a3b', 'qwen4-35b', 'qwen4'].includes(name) || /^qwen4-35b[-_]/.test(name) || plain(id) === 'vx:qwen4'
  )
}

/** The Ergo model that runs on this machine. */
export function isErgoLocalModelId(id: ModelId): boolean {
  const name = without('quorlix/', plain(id))
  return ['ergo-small', 'ergo-local'].includes(name) || /^ergo-(e32|32l|e48)/.test(name)
}

/** The Ergo model that runs on a server. */
export function isErgoRemoteModelId(id: ModelId): boolean {
  return ['ergo-1.1t', 'quorlix/ergo-1.1t', 'ergo', 'vx:ergo', 'amazon-fmr/ergo'].includes(plain(id))
}

/** Zuzurav 2 Mini, and every other model of the local engine that isn't named above. */
export function isZuzuravModelId(id: ModelId): boolean {
  if (isQwen4ModelId(id) || isErgoLocalModelId(id) || isErgoRemoteModelId(id)) return false
  const name = plain(id)
  return ['local', 'vx:local', 'zuzurav', 'zuzurav-2-mini'].includes(name) || /^(zuzurav-2-mini-|quorlix\/)/.test(name)
}

export function isSubqModelId(id: ModelId): boolean {
  const name = plain(id)
  return ['subq', 'savant', 'vx:savant', 'subq-savant'].includes(name) || /^subq(\/|-savant-)/.test(name)
}

/** The one Fireworks model that the program offers by itself. */
export function isFireworksUltrafastRouterId(id: ModelId): boolean {
  return [
    'deepseek-v4p1-flash-1017-ultrafast',
    'deepseek-v4p1-flash-ultrafast',
    'accounts/fireworks/routers/deepseek-v4p1-flash-1017-ultrafast',
  ].includes(without('fireworks/', plain(id)))
}

export function isFireworksModelId(id: ModelId): boolean {
  return isFireworksUltrafastRouterId(id) || /^(accounts\/)?fireworks\//.test(plain(id))
}

const plain = (id: ModelId) => id?.trim().toLowerCase() ?? ''
const without = (prefix: string, name: string) => (name.startsWith(prefix) ? name.slice(prefix.length) : name)
