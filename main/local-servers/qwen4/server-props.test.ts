/*
 * Checks which of several sources `readServerProps` believes, with one small server answer per
 * row.
 */
import { expect, test } from 'vitest'
import { type KnownOfServer, readServerProps } from './server-props.ts'

/**
 * `ctx` and `contextTokens` differ on purpose of telling them apart: the first row expects 32,768,
 * the context told at the start.
 */
const known: KnownOfServer = {
  engine: 'quorlix-cuda',
  ctx: 32_768,
  contextTokens: 65_536,
  visionReady: true,
  mtpActive: false,
  loraPath: '/started-with.gguf',
}

// Rows name just the properties they are about, as `toMatchObject` ignores the others.
test.for([
  ['what is not told is what was known', {}, { backend: 'quorlix-cuda', contextTokens: 32_768, totalSlots: 1 }],
  ['the adapter it was started with', {}, { activeLora: '/started-with.gguf', modalities: { vision: true } }],
  ['a context told in passing', { default_generation_settings: { n_ctx: 4096 } }, { contextTokens: 4096 }],
  ['the first context decides, though it is none', { context_tokens: 0, ctx: 4096 }, { contextTokens: null }],
  [
    'the first adapter that has an effect',
    { lora_adapters: [{ path: '/a.gguf', scale: 0 }, { path: '' }, { path: '/b.gguf' }] },
    { activeLora: '/b.gguf', loraAdapters: [{ path: '/a.gguf' }, { path: '/b.gguf' }] },
  ],
  ['a template for tools', { chat_template: '{% if tools %}' }, { chatTemplateToolUse: true }],
] as const)('%s', ([, told, props]) => {
  expect(readServerProps(told, known)).toMatchObject(props)
})
