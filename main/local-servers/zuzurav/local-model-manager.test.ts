/*
 * Checks how the manager turns a variant, the preferences and a hardware verdict into a launch
 * request, or refuses. Store and hardware are plain objects, and the supervisor is real but finds
 * no program. No server is needed, because refusals come while the request is built, before the
 * supervisor is asked.
 */
import { expect, test } from 'vitest'
import {
  type FitVerdict,
  type ModelStore,
  QuorlixLocalModelManager,
  type ServedVariant,
} from './local-model-manager.ts'
import { QuorlixProcessSupervisor } from './process-supervisor.ts'

const variants: ServedVariant[] = [
  { id: 'mini', name: 'Mini', baseVariantId: null },
  { id: 'free', name: 'Free', baseVariantId: 'mini' },
  { id: 'huge', name: 'Huge', baseVariantId: null },
]
const store: ModelStore = {
  getVariant: (id) => variants.find((variant) => variant.id === id)!,
  isInstalled: (id) => id !== 'huge',
  weightsPath: ({ id }) => `/models/${id}.gguf`,
  companionPath: '/models/mtp.safetensors',
  hasCompanionFile: () => false,
}

/**
 * A chosen size of 0 counts as no choice, so the verdict's recommended context applies.
 */
function manage({ chosen = 0, verdict }: { chosen?: number; verdict?: Partial<FitVerdict> } = {}) {
  const fit = { supported: true, reason: '', recommendedCtx: 16_384, ...verdict }
  return new QuorlixLocalModelManager({
    store,
    hardware: { check: async () => fit, lastVerdict: () => null },
    supervisor: new QuorlixProcessSupervisor({
      homeDir: '/nowhere',
      env: {},
      findProgram: () => ({ binaryPath: null, kernelsPath: null }),
    }),
    getPrefs: () => ({ localModelContextTokens: chosen, localModelDuzezeEnabled: true }),
    activeVariantId: 'mini',
  })
}

test('an overlay is served on its model, in a context of the chosen size or of one that fits', async () => {
  const overlay = { variantId: 'free', modelPath: '/models/mini.gguf', loraPath: '/models/free.gguf' }
  expect(await manage().buildLaunchRequest('free')).toMatchObject({ ...overlay, ctxTokens: 16_384 })
  // With no id given, the active variant is meant: a model of its own, hence no overlay path. The
  // chosen 1000 is raised to the lower bound, 4096.
  expect(await manage({ chosen: 1000 }).buildLaunchRequest()).toMatchObject({ loraPath: null, ctxTokens: 4096 })
  // 200,000 is cut to the upper bound. A chosen size needs no verdict, so this works before any
  // hardware check.
  expect(manage({ chosen: 200_000 }).getActiveContextTokens()).toBe(65_536)
})

test('a model that is not here or does not fit is refused in words for people', async () => {
  // The default verdict supports every model, so only the missing download can cause this refusal.
  await expect(manage().ensureServerReady('huge')).rejects.toThrow("Huge isn't downloaded yet.")
  const verdict = { supported: false, reason: 'Mini requires at least 32 GB unified memory.' }
  await expect(manage({ verdict }).ensureServerReady()).rejects.toThrow(verdict.reason)
})
