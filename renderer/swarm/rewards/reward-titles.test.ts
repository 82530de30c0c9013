/*
 * Pins the short titles of quests and grants, with the fallbacks for names that have no words
 * left.
 */
import { expect, test } from 'vitest'
import { grantTitle, shortQuestTitle } from './reward-titles.ts'

test('rewards are named in a few words', () => {
  // "(weekly)" loses its brackets and so all its words; "Seedling" stays whole because "seed" must
  // be followed by a space.
  const quests = ['Seed Qwen Mini (GGUF) 27B', '(weekly)', 'Seedling']
  expect(quests.map(shortQuestTitle)).toEqual(['Qwen Mini', 'Weekly check', 'Seedling'])
  const grants = [
    { grantType: 'swarm_seed_milestone', reason: 'Swarm Seeding Milestone: first full week seeded' },
    { grantType: 'swarm_seed_milestone', reason: 'swarm seeding milestone:' },
    { grantType: 'swarm_seed_epoch', reason: 'Anything' },
    { grantType: 'other', reason: 'Anything' },
  ]
  expect(grants.map(grantTitle)).toEqual(['first full week', 'Seeding milestone', 'Weekly stipend', 'Pro credit'])
})
