/*
 * Checks which model comes first when a server lists several and none is known to be loaded.
 */
import { expect, test } from 'vitest'
import { listedModels } from './chat-model.ts'

// Each row starts with the expected winner: kimi beats the earlier r1, which takes no tools.
test.each<[string, ...object[]]>([
  ['gpt-4', { id: 'gpt-4' }, { id: 'stablediffusion' }, { id: 'whisper-1' }], // by this name a server has another model
  ['gpt-5', { id: 'gpt-4' }, { id: 'gpt-5' }],
  ['qwen3', { id: 'BAAI/bge-m3' }, { id: 'qwen3' }],
  ['kimi', { id: 'r1', context_length: 163_840, supports_tools: false }, { id: 'kimi', context_length: 262_144 }],
])('%s answers an agent', (name, ...data) => {
  expect(listedModels({ data })[0]?.name).toBe(name)
})
