import type { Plugin } from 'vite'
import { toBrowserPolicy } from '#platform/shell/urls.ts'
import { pageSecurityPolicy, serversOfPage } from '#shared/net/page-policy.ts'

const charset = '<meta charset="utf-8" />'
const policyOf = (pathname: string) =>
  `<meta http-equiv="Content-Security-Policy" content="${toBrowserPolicy(pageSecurityPolicy(serversOfPage(pathname)))}" />`

/** Writes the policy into the pages themselves, for servers that don't send it. Under development they need more freedom. */
export const writePagePolicy: Plugin = {
  name: 'write-page-policy',
  apply: 'build',
  transformIndexHtml: (html, { path }) => html.replace(charset, `${charset}\n    ${policyOf(path)}`),
}
