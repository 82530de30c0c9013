import type { SwarmXpGrant } from '#shared/contracts/swarm-xp.ts'

/** A model by the first words of its name: `Seed Qwen Mini (GGUF) 27B` is `Qwen Mini`. */
export function shortQuestTitle(title: string): string {
  const name = title.replace(/^\s*seed\s+/i, '').replace(/\s*\([^)]*\)\s*/g, ' ')
  return firstWords(name, 2) || 'Weekly check'
}

export function grantTitle({ grantType, reason }: Pick<SwarmXpGrant, 'grantType' | 'reason'>): string {
  if (grantType === 'swarm_seed_epoch') return 'Weekly stipend'
  if (grantType !== 'swarm_seed_milestone') return 'Pro credit'
  return firstWords(reason.replace(/^\s*swarm seeding milestone:/i, ''), 3) || 'Seeding milestone'
}

const firstWords = (text: string, count: number) => text.trim().split(/\s+/).slice(0, count).join(' ')
