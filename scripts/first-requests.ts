import type { Plugin } from 'vite'

/** What nearly all text is written in. */
const textFont = /InterVariable-subset\.[^/]*woff2$/

/**
 * Lets pages ask for their first files in the order in which they need them, since the shell answers one after the
 * other: the style, without which nothing is painted, then the script's files, then the font that its first text waits for.
 */
export const orderFirstRequests: Plugin = {
  name: 'order-first-requests',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle = {} }) {
      const linksOf = (kind: string) => html.match(new RegExp(`\\s*<link rel="${kind}"[^>]*>`, 'g')) ?? []
      const [styles, scripts] = [linksOf('stylesheet'), linksOf('modulepreload')]
      const fonts = Object.keys(bundle)
        .filter((file) => textFont.test(file))
        .map((file) => `\n    <link rel="preload" as="font" type="font/woff2" crossorigin href="/${file}">`)
      const others = [...styles, ...scripts].reduce((rest, link) => rest.replace(link, ''), html)
      return others.replace(/\s*<script type="module"[^>]*><\/script>/, (script) =>
        [...styles, script, ...scripts, ...fonts].join(''),
      )
    },
  },
}
