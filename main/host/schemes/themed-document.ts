import { themeCssDeclarations } from '#shared/theme/css.ts'
import { darklit, semanticThemeTokens } from '#shared/theme/darklit.ts'
import { escapeHtml } from './artifact-document.ts'

export interface DocumentStyle {
  bodyPadding?: string
  /** Rules that come last. */
  extraCss?: string
  /** The body fills the window or frame and scrolls by itself. */
  fixedViewport?: boolean
}

/** The program's theme as a style element, for documents that have none of the pages' style sheets. */
export function themeStyleBlock({ bodyPadding = '16px', extraCss = '', fixedViewport = false }: DocumentStyle = {}) {
  const viewport = fixedViewport
    ? 'html{height:100%;overflow:hidden;overscroll-behavior:none}' +
      'body{position:fixed;inset:0;overflow:hidden auto;overscroll-behavior:none}'
    : 'html{overscroll-behavior:none}'
  return [
    `<style>:root{${themeCssDeclarations}}`,
    '*,*::before,*::after{box-sizing:border-box}',
    viewport,
    `body{margin:0;padding:${bodyPadding};background:var(--vx-void);color:var(--color-text)}`,
    'code,kbd,samp,pre{font-family:var(--font-mono);font-feature-settings:normal}pre{overflow-x:auto}',
    ':focus-visible{outline:1px solid var(--color-ring);outline-offset:2px}',
    `${extraCss}</style>`,
  ].join('')
}

export interface ThemedDocument extends Omit<DocumentStyle, 'fixedViewport'> {
  title: string
  /** Stands in the document as it is. */
  bodyHtml: string
  headExtra?: string
}

/** A whole document in the program's theme. */
export function themedHtmlDocument({ title, bodyHtml, headExtra = '', ...style }: ThemedDocument): string {
  return [
    `<!doctype html><html lang="en" data-theme="dark" data-color-theme="${darklit.id}"><head>`,
    '<meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">',
    `<meta name="color-scheme" content="dark"><meta name="theme-color" content="${semanticThemeTokens.surface}">`,
    `<title>${escapeHtml(title)}</title>${headExtra}${themeStyleBlock({ ...style, fixedViewport: true })}`,
    `</head><body>${bodyHtml}</body></html>`,
  ].join('')
}
