import type { Plugin } from 'vite'

const charset = '<meta charset="utf-8" />'

/** Writes the policy into the pages themselves, for servers that don't send it. Under development they need more freedom. */
export const writePagePolicy: Plugin = {
  name: 'write-page-policy',
  apply: 'build',
  async transformIndexHtml(html, { path }) {
    // Only here: a start at which nothing is built would load them, too, and all that they import.
    const { toBrowserPolicy } = await import('#platform/shell/urls.ts')
    const { pageSecurityPolicy, serversOfPage } = await import('#shared/net/page-policy.ts')
    const policy = toBrowserPolicy(pageSecurityPolicy(serversOfPage(path)))
    return html.replace(charset, `${charset}\n    <meta http-equiv="Content-Security-Policy" content="${policy}" />`)
  },
}
