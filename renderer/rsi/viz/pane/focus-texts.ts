import type { Qwen4VizFocus } from '#shared/contracts/qwen4-telemetry.ts'
import type { ViewText } from './view-details.tsx'

/** The parts of Qwen4 in words. */
export const QWEN4_FOCUS_TEXTS: Readonly<Record<Qwen4VizFocus, ViewText>> = {
  overview: {
    word: 'Overview',
    summary: 'Six parts of one sparse model.',
    fullTitle: 'Qwen4 35B-A3B · Six Subsystems, One Token Path',
    headlineShape: '35B parameters · 3B active · 40 layers + draft head',
    equationPrimary: 'h(0) = embed(x), h(l+1) = mix(h(l), block_l(h(l)))',
    equationSecondary: 'p(x(t+1)) = softmax(W·norm(h(40)))',
    whyUnique: 'A token uses less than a tenth of the model, so a large model answers at the speed of a small one.',
  },
  hc_streams: {
    word: 'Streams',
    summary: 'Four residual streams carry every token.',
    fullTitle: 'Hyper-Connections · Four Parallel Residual Streams',
    headlineShape: '4 streams × 2,048 = 8,192 wide · rank 256 mixing',
    equationPrimary: 'x = Σᵢ aᵢ·hᵢ (what a block reads)',
    equationSecondary: 'hᵢ ← Σⱼ Mᵢⱼ·hⱼ + bᵢ·block(x)',
    whyUnique:
      'Usual models have one stream that all layers write over. Here each layer chooses what to read and keep.',
  },
  ple_ngram: {
    word: 'Memory',
    summary: 'A 20B table streams from disk, not the GPU.',
    fullTitle: 'Per-Layer Embeddings · Zero-VRAM N-Gram Memory',
    headlineShape: '10M rows × 2,048 · 13.4 GB on disk · 8 KB a token',
    equationPrimary: 'r = hash(x(t−2), x(t−1), x(t)) mod 10⁷',
    equationSecondary: 'h ← h + conv(E[r])',
    whyUnique:
      'What the model knows of word sequences lies on disk and is looked up, so it costs no memory of the GPU.',
  },
  hybrid_stack: {
    word: 'Layers',
    summary: 'Three linear layers, then one sparse attention layer.',
    fullTitle: 'Hybrid Stack · 30 Gated DeltaNet + 10 Sparse Attention',
    headlineShape: '10 × (3 GDN → 1 QSA) · 60 MB state · 2,048 tokens in view',
    equationPrimary: 'GDN: S(t) = α·S(t−1)·(I − β·k·kᵀ) + β·v·kᵀ',
    equationSecondary: 'QSA: softmax(q·K_Bᵀ)·V_B over the 512 best blocks B',
    whyUnique:
      'Long texts cost hardly more than short ones: most layers keep a summary, the others look up what matters.',
  },
  moe_256: {
    word: 'Experts',
    summary: 'Each token uses 8 of 256 experts, plus one shared.',
    fullTitle: 'Mixture of Experts · 8 + 1 of 256 for Each Token',
    headlineShape: '256 routed + 1 shared · 512 wide · 1.85 GB read a token',
    equationPrimary: 'T = top₈(softmax(R·x))',
    equationSecondary: 'y = E₀(x) + Σᵢ∈T gᵢ·Eᵢ(x)',
    whyUnique: 'A router sends each token to the experts that suit it. The other 248 rest and cost no time.',
  },
  mtp_nextn: {
    word: 'Draft',
    summary: 'A draft head guesses ahead and the model checks it.',
    fullTitle: 'Multi-Token Prediction · Draft, Check, Roll Back',
    headlineShape: 'blk.40.nextn · 2 to 4 tokens ahead · 5 states to roll back',
    equationPrimary: 'x̂(t+1..t+K) = draft(h(t))',
    equationSecondary: 'keep x̂ up to the first x̂(i) ≠ argmax p(x(i))',
    whyUnique: 'Several tokens are checked in the time of one, and the answer stays the same to the letter.',
  },
  vision_mmproj: {
    word: 'Vision',
    summary: 'A 27-layer encoder turns images into tokens.',
    fullTitle: 'Vision Encoder · 27 Layers into the Token Stream',
    headlineShape: '27 layers · 16 px patches · 2 × 2 merged · 1,152 → 2,048',
    equationPrimary: 'v = ViT₂₇(patches₁₆(image))',
    equationSecondary: 'tokens = W·merge₂ₓ₂(v)',
    whyUnique: 'Images become tokens like words, so the same layers think about both.',
  },
}
