/*
 * Works out the gate that follows from a chosen mode or typed texts. The given gate is never
 * changed: a new one is returned, which the caller must set on the game.
 */
import { defaultAccessGate } from '../world/access-gate.ts'
import type { AccessGate, WorldManifest } from '../world/model.ts'
import type { TypedTexts } from './hud-model.ts'

type Mode = AccessGate['mode']
type GateTexts = Pick<TypedTexts, 'gateTarget' | 'gateTier' | 'gateHandles'>

export const gateOf = ({ accessGate }: WorldManifest): AccessGate => accessGate ?? defaultAccessGate

/** Who checks the people of these modes, unless somebody else was chosen. */
const usualProviders: Partial<Record<Mode, AccessGate['provider']>> = {
  classroom_roster: 'google_classroom',
  community_role: 'twitch',
}

export function gateWithMode(gate: AccessGate, mode: Mode): AccessGate {
  // A provider already set stays; without one, community_role gives twitch, and open adds no key.
  const provider = gate.provider ?? usualProviders[mode]
  return { ...gate, mode, ...(provider && { provider }) }
}

/** An empty field leaves the gate's own value. */
export function gateFromTexts(gate: AccessGate, texts: GateTexts): AccessGate {
  const channelOrCourseId = texts.gateTarget.trim() || gate.channelOrCourseId
  const requiredTier = texts.gateTier.trim() || gate.requiredTier
  // The filter drops the empty pieces around outer commas: ", ann bo," gives ann and bo.
  const handles = texts.gateHandles.split(/[\s,]+/).filter(Boolean)
  return {
    ...gate,
    ...(channelOrCourseId && { channelOrCourseId }),
    ...(requiredTier && { requiredTier }),
    allowedHandles: handles.length > 0 ? handles : gate.allowedHandles,
  }
}
