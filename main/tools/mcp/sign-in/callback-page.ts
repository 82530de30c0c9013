import type { CallbackAnswer } from '../../../base/sign-in/loopback-callback.ts'
import { escapeHtml } from '../../../host/schemes/artifact-document.ts'
import { themedHtmlDocument } from '../../../host/schemes/themed-document.ts'

/** What the person's browser shows after a sign-in. Both texts may come from elsewhere. */
export const callbackPage = (status: 200 | 400, title: string, text: string): CallbackAnswer => ({
  status,
  html: themedHtmlDocument({
    title,
    bodyHtml: `<main><h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p></main>`,
    bodyPadding: '0',
    extraCss: `
      body{display:grid;place-items:center}
      main{max-width:400px;padding:32px;text-align:center;overflow-wrap:anywhere}
      h1{margin:0 0 8px;font-size:18px;font-weight:500${status === 200 ? '' : ';color:var(--color-text-danger)'}}
      p{margin:0;font-size:13px;color:var(--color-text-secondary)}`,
  }),
})
