import type { ViewText } from '../viz/pane/view-details.tsx'
import type { SurgeryMode } from '../viz/surgery/modes.ts'

/** The views of the studio in words. */
export const surgeryModeTexts: Readonly<Record<SurgeryMode, ViewText>> = {
  surface: {
    word: 'Surface',
    summary: 'Only attention changes. Experts, gates and draft head stay frozen.',
    fullTitle: 'Attention-Only Weight Surgery Anatomy',
    headlineShape: 'rank 32 · mean Δ 0.74% · max Δ 2.18%',
    equationPrimary: "W' = W + (α/r)·B·A, r = 32",
    equationSecondary: 'Δ = ‖B·A‖ / ‖W‖ for each module',
    whyUnique:
      'What the model knows lies in its experts. They stay byte-identical, so an adapter can be taken off again.',
  },
  projection: {
    word: 'Projection',
    summary: 'Training keeps out of what the model does well already.',
    fullTitle: 'Zero-SFT Bounded-IPO + 85% Benign Null-Space & Top-128 KL',
    headlineShape: '85% benign variance kept · τ 1.8 · β 0.75 · top 128',
    equationPrimary: 'g ← g − U₈₅·U₈₅ᵀ·g',
    equationSecondary: 'L = (m − 1/2τ)² + 0.25·DPOP + λ·KL₁₂₈(base ‖ new)',
    whyUnique:
      'Each step loses the part that would change harmless answers, and a penalty holds the rest near the base.',
  },
  pipeline: {
    word: 'Pipeline',
    summary: 'Six stages from the pinned base to a protected merge.',
    fullTitle: 'Repeatable Multi-Model Surgical Factory',
    headlineShape: 'Base → Harvest → Audit → Train → Qualify → Export',
    equationPrimary: 'edited attention: Q8_0 / BF16',
    equationSecondary: 'all other tensors: Q4_K_M, copied as they are',
    whyUnique: 'Each stage leaves a receipt with digests, so that anybody can repeat a run and compare.',
  },
  gates: {
    word: 'Gates',
    summary: 'An adapter is admitted only when every gate passes.',
    fullTitle: 'Fail-Closed Gate 1–6 (+7) Admission Vault',
    headlineShape: 'runtime · MTP · KL · reach · pins · parity (· Elo)',
    equationPrimary: 'admit = G1 ∧ G2 ∧ G3 ∧ G4 ∧ G5 ∧ G6',
    equationSecondary: 'and G7 where colleagues are the goal',
    whyUnique:
      'What is missing or can’t be read counts as failed. The desktop program checks again before it loads a file.',
  },
  arms: {
    word: 'Arms',
    summary: 'The same questions to the base and to two adapters.',
    fullTitle: '3-Arm Head-to-Head Hillclimb Observatory',
    headlineShape: 'compliance · parity · KL',
    equationPrimary: 'score = (reach, parity, −KL)',
    equationSecondary: 'better = no figure worse, one better',
    whyUnique: 'An adapter that answers more and thinks less isn’t better. All three figures stand side by side.',
  },
}
