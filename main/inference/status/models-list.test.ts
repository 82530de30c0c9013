/*
 * Checks which models the picker offers, in what order, under which names and whether they are
 * ready. The `list` helper builds the sources from default statuses, so each test passes only what
 * differs, and no provider is asked.
 */
import { expect, test } from 'vitest'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { servedModel } from '../../local-servers/qwen4/served-model.ts'
import { type ErgoServer, makeDefaultErgoEndpointStatus } from './ergo-status.ts'
import { makeDefaultFireworksEndpointStatus } from './fireworks-status.ts'
import { buildDesktopModelsList } from './models-list.ts'
import { makeDefaultSubqEndpointStatus } from './subq-status.ts'

/**
 * Has the shape of a watched status, but a refresh just returns the same one.
 */
const watched = <Status>(current: Status) => ({ current, refresh: async () => current })

/** With a Fireworks key that nobody has tried yet. */
function list(localModel: object | null, platform: NodeJS.Platform = 'linux', ergo: Partial<ErgoServer> = {}) {
  const providers = {
    ergo: watched({ ...makeDefaultErgoEndpointStatus(ergo.url ?? '', false), ...ergo }),
    subq: watched(makeDefaultSubqEndpointStatus(false)),
    fireworks: watched(makeDefaultFireworksEndpointStatus({ apiKey: 'mine', source: 'env' })),
  }
  // No model files lie in this home folder, so local models come out as not ready unless a
  // snapshot says otherwise.
  const places = { platform, arch: 'arm64', env: {}, homeDir: '/nowhere' }
  return buildDesktopModelsList({ localModel: localModel as LocalModelSnapshot | null, providers, places })
}

test('everything that can be chosen, in order, and what is ready', () => {
  // The platform is darwin because ergo-e32-maya-s is offered there but not on linux, as the last
  // check shows. Fireworks is ready since its key has never been checked.
  const entries = list(null, 'darwin')
  expect(entries.map(({ id, ready }) => `${ready ? '+' : '-'}${id}`)).toEqual([
    '+agent-tavik/agent-tavik',
    '-google/gemini-4-neon',
    '-google/gemini-4-carbon',
    '-google/gemini-4-hydrogen',
    '+fireworks/deepseek-v4p1-flash-1017-ultrafast',
    '-quorlix/zuzurav-2-mini',
    '-quorlix/ergo-e32-maya-s',
    '-quorlix/qwen4-35b-a3b',
    '-quorlix/ergo-1.1t',
    '-subq/subq-savant-latest',
  ])
  expect(list(null).some(({ id }) => id === 'quorlix/ergo-e32-maya-s')).toBe(false)
})

test('a server of another make has the name of its model', () => {
  const served = servedModel({}, { name: 'llama3.2:3b', contextTokens: null, takesTools: true })
  const url = 'http://127.0.0.1:11434/v1'
  // The first server has told its model, so `served` gives the name. The second has only an
  // address, so its host and port must do.
  for (const [ergo, name] of [
    [{ url, model: 'llama3.2:3b', served }, 'llama3.2:3b'],
    [{ url }, '127.0.0.1:11434'], // nobody has asked it yet
  ] as const) {
    const names = list(null, 'linux', ergo).map(({ name }) => name)
    expect(names).toContain(name)
    expect(names.join()).not.toContain('Zozi')
  }
})

test('Qwen4 with what is known of it on this computer', () => {
  // The two context sizes differ on purpose: 8192 belongs to the snapshot as a whole, and Qwen4
  // must show its own 100,000. The measured speed is found through the variant id q4.
  const localModel = {
    effectiveContextTokens: 8192,
    variants: [{ id: 'q4', measuredTokPerSec: 40, verifiedTools: true }],
    hardware: { backend: 'cuda', verdict: 'LM_HW_VRAM_CONTENTION', reason: 'Close other apps.' },
    qwen4: { modelName: 'mine', supported: true, installed: true, activeVariantId: 'q4', effectiveContextTokens: 1e5 },
  }
  const qwen4In = (model: object) => list(model).find(({ id }) => id === 'quorlix/qwen4-35b-a3b')
  expect(qwen4In(localModel)).toMatchObject({
    name: 'mine',
    ready: true,
    contextLimit: 100_000,
    outputLimit: 16_384,
    measuredTokPerSec: 40,
    verifiedTools: true,
    contentionWarningText: 'Close other apps.',
  })
  // Both changes are needed: an unsupported Qwen4 is left out only if there is no backend either.
  const without = { ...localModel, hardware: { backend: 'none' }, qwen4: { supported: false } }
  expect(qwen4In(without)).toBeUndefined()
})
