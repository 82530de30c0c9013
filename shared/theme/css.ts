import { DesignTokens, semanticThemeTokens } from './darklit.ts'

const { durFastMs, durBaseMs, durRingMs, fontSans, fontMono, fontFeatureSettings, ...plainTokens } = DesignTokens

/** The custom property of a token: `surface0` is `--vx-surface-0`, `durFastMs` is `--vx-dur-fast`. */
export const tokenProperty = (token: string) =>
  `--vx-${token.replace(/Ms$/, '').replace(/[A-Z0-9]/g, (character) => `-${character.toLowerCase()}`)}`

/** Declarations that give the root of a standalone document, which has none of the pages' style sheets, the theme. */
export const themeCssDeclarations = [
  `color-scheme:${semanticThemeTokens.colorScheme}`,
  ...Object.entries(plainTokens).map(([token, value]) => `${tokenProperty(token)}:${value}`),
  `--vx-dur-fast:${durFastMs}ms`,
  `--vx-dur-base:${durBaseMs}ms`,
  `--font-sans:${fontSans}`,
  `--font-mono:${fontMono}`,
  '--color-surface:var(--vx-void)',
  '--color-surface-secondary:var(--vx-surface-0)',
  '--color-surface-elevated:var(--vx-surface-1)',
  '--color-text:var(--vx-ink-primary)',
  '--color-text-secondary:var(--vx-ink-body)',
  '--color-text-tertiary:var(--vx-ink-muted)',
  '--color-border-subtle:var(--vx-hairline-subtle)',
  '--color-border:var(--vx-hairline)',
  '--color-border-strong:var(--vx-hairline-strong)',
  '--color-ring:var(--vx-hairline-strong)',
  '--color-accent:var(--vx-ink-primary)',
  '--color-accent-ink:var(--vx-ink-inverse)',
  'font-family:var(--font-sans)',
  `font-feature-settings:${fontFeatureSettings}`,
  '-webkit-font-smoothing:antialiased',
  'background:var(--vx-void)',
  'color:var(--color-text)',
].join(';')
