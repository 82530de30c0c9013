/*
 * Checks how stored settings are read and how patches change them, by running `readPrefs` and
 * `changePrefs` on plain objects with no store or disk. One baseline, read from an empty record,
 * is shared by the tests and never changed, so their order doesn't matter. Reading is tested
 * first, then the exchange between the top-level settings of local models and their entries by
 * model, and last the patches that carry unusable values.
 */
import { describe, expect, test } from 'vitest'
import { type DesktopPrefs, defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { resolveLocalModelConfig } from './local-model-prefs.ts'
import { changePrefs, readPrefs } from './prefs.ts'

const defaults = readPrefs({})

// Taking the two settings out of the contract's defaults leaves what both functions must give: an
// empty patch on the full defaults drops them too.
test('an empty record has every default, without the two settings that are never stored', () => {
  const { agentTavikFastPathEnabled, agentTavikFastPathBackgroundPrewarm, ...stored } = defaultDesktopPrefs
  expect(defaults).toEqual(stored)
  expect([agentTavikFastPathEnabled, agentTavikFastPathBackgroundPrewarm]).toEqual([true, true])
  expect(changePrefs(defaultDesktopPrefs, {})).toEqual(stored)
})

describe('reading what is stored', () => {
  test.for<[stored: Record<string, unknown>, read: Partial<DesktopPrefs>]>([
    [{ panelWidth: 1000 }, { panelWidth: 760 }],
    [{ panelWidth: '500' }, { panelWidth: 500 }],
    [{ panelWidth: null }, { panelWidth: 300 }],
    [{ panelWidth: 'wide' }, { panelWidth: 440 }],
    [{ claudeDelegateMaxBudgetUsd: 0.123 }, { claudeDelegateMaxBudgetUsd: 0.12 }],
    [{ claudeDelegateMaxBudgetUsd: 0.01 }, { claudeDelegateMaxBudgetUsd: 0.1 }],
    [{ claudeDelegateMaxBudgetUsd: 0 }, { claudeDelegateMaxBudgetUsd: 5 }],
    [{ selectedModel: ' ' }, { selectedModel: defaults.selectedModel }],
    [
      { fontSize: 12.5, panelOpen: 'yes' },
      { fontSize: 13, panelOpen: false },
    ],
    [{ runtimeTrack: 'pro' }, { runtimeTrack: 'pro', vantrelMode: 'cloud' }],
    [
      { agentTavikManualInferenceUrls: ['  ', 4, ' http://a.example '] },
      { agentTavikManualInferenceUrls: ['http://a.example'] },
    ],
    [
      { localModelLastVerifiedSelection: { variantId: 'a', contextTokens: -1 } },
      { localModelLastVerifiedSelection: null },
    ],
    [
      { localModelLastVerifiedSelection: { variantId: ' a ', contextTokens: 0, activeLoraId: '' } },
      { localModelLastVerifiedSelection: { variantId: 'a', contextTokens: 0, activeLoraId: null } },
    ],
  ])('%j', ([stored, read]) => {
    // The whole record is compared, so a case also fails when an unnamed setting moves. That is
    // why `runtimeTrack: 'pro'` must list `vantrelMode: 'cloud'` as well.
    expect(readPrefs(stored)).toEqual({ ...defaults, ...read })
  })
})

describe('settings of local models', () => {
  test('the top level and the entries of an older record fill each other', () => {
    const prefs = readPrefs({
      localModelVariantId: 'zuzurav-2-mini-uncensored-lora',
      localModelConfigs: {
        'quorlix/qwen4-35b-a3b': { contextTokens: 32768 },
        ' zuzurav-2-mini ': { reasoningEffort: 'xhigh', contextTokens: 'much' },
        broken: 'text',
      },
    })
    // The qwen4 entry names no effort, so the other family's `xhigh` is taken; the top level ends
    // at `high`, so it becomes that.
    expect(prefs).toMatchObject({ localModelQwen4ContextTokens: 32768, localModelReasoningEffort: 'high' })
    // The prefixed entry stays and also fills the plain family key. The unusable size `'much'`
    // becomes 0 instead of being dropped, the padded key is trimmed, and the adapter follows from
    // the chosen variant.
    expect(prefs.localModelConfigs).toEqual({
      'quorlix/qwen4-35b-a3b': { contextTokens: 32768 },
      'qwen4-35b-a3b': { contextTokens: 32768, mtpEnabled: true, visionEnabled: true, reasoningEffort: 'high' },
      'zuzurav-2-mini': {
        contextTokens: 0,
        mtpEnabled: true,
        reasoningEffort: 'xhigh',
        activeLoraId: 'zuzurav-2-mini-uncensored-lora',
      },
    })
  })

  test.for<[patch: Partial<DesktopPrefs>, changed: Partial<DesktopPrefs>]>([
    [{ localModelContextTokens: 2000 }, { localModelContextTokens: 4096 }],
    [{ localModelContextTokens: 100_000 }, { localModelContextTokens: 65_536 }],
    [{ localModelContextTokens: -5 }, { localModelContextTokens: 0 }],
    [{ localModelQwen4ContextTokens: 2_000_000 }, { localModelQwen4ContextTokens: 1_048_576 }],
    [
      { localModelConfigs: { 'qwen4-35b-a3b': { mtpEnabled: false } } },
      { localModelQwen4MtpEnabled: false, localModelDuzezeEnabled: true },
    ],
  ])('a change of %j', ([patch, changed]) => {
    // Sizes above 0 are raised to at least 4096, so 2000 becomes 4096, while -5 is first limited
    // to 0 and stays there.
    expect(changePrefs(defaults, patch)).toMatchObject(changed)
  })

  test('a change for the family reaches the entry of the chosen variant, unless that is changed itself', () => {
    const chosen = changePrefs(defaults, {
      localModelQwen4VariantId: 'qwen4-small',
      localModelConfigs: { 'qwen4-small': { contextTokens: 8192, activeLoraId: 'mine' } },
    })
    const patch = { localModelQwen4ContextTokens: 131_072 }
    const changed = changePrefs(chosen, patch)
    // Only the size was patched, so only the size is copied into the variant's entry, and its
    // adapter stays.
    expect(changed.localModelConfigs['qwen4-small']).toEqual({ contextTokens: 131_072, activeLoraId: 'mine' })
    // The entry has no `mtpEnabled` of its own; the value comes from the family when the two are
    // merged.
    expect(resolveLocalModelConfig(changed, 'qwen4-small')).toMatchObject({ contextTokens: 131_072, mtpEnabled: true })

    const both = { ...patch, localModelConfigs: { 'qwen4-small': { contextTokens: 4096 } } }
    // An entry in the patch replaces the old one whole: `activeLoraId` is gone, and its own 4096
    // wins over the family's 131072.
    expect(changePrefs(chosen, both).localModelConfigs['qwen4-small']).toEqual({ contextTokens: 4096 })
  })
})

test('a change keeps what it may not set', () => {
  const before = changePrefs(defaults, { panelWidth: 500, ergoEndpointUrl: 'http://a.example' })
  const patch = { panelWidth: '600', fontSize: Number.NaN, colorTheme: 'light', ergoEndpointUrl: ' ' }
  // A change is stricter than reading: the text `'600'` isn't converted here, though a stored
  // `'500'` is. A blank address does count, and clears the one that was set.
  expect(changePrefs(before, patch as unknown as Partial<DesktopPrefs>)).toEqual({ ...before, ergoEndpointUrl: '' })
  expect(changePrefs(before, { vantrelMode: 'cloud' })).toMatchObject({ runtimeTrack: 'pro' })
})
