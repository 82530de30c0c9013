/** Where pasted HTML comes from decides what of it is wanted. */

const LONGEST_TABLE_CHARS = 8192
/** Elements without a meaning of their own. */
const plainTags = /<\/?(?:div|p|span|html|body|pre|code)(?:\s[^>]*)?>|<(?:br|meta)(?:\s[^>]*)?\/?>/gi

/** Cells of a spreadsheet are wanted as text. */
export function isTabularPaste(html: string, text: string): boolean {
  if (!text || text.length > LONGEST_TABLE_CHARS) return false
  if (/<table[\s>]/i.test(html)) return true
  const hasColumns = text.includes('\t') || (text.includes('  ') && text.includes('\n'))
  return hasColumns && !/<[a-z/!]/i.test(html.replace(plainTags, ''))
}

/** Copied from a conversation of this program. */
export const isTranscriptHtml = (html: string): boolean =>
  /\bdata-message-id\s*=/i.test(html) ||
  /\bdata-testid\s*=\s*["']?(?:message-row|assistant-message|user-message|vx-markdown)/i.test(html) ||
  /\bclass\s*=\s*["'][^"']*\b(?:vx-message-content|vx-markdown|vx-transcript)\b/i.test(html)

export const isSlackHtml = (html: string): boolean =>
  /\bdata-stringify-type\s*=/i.test(html) || /\bclass\s*=\s*["'](?:[^"']*\s)?c-mrkdwn__/i.test(html)

/** Without what only that program understands; its line breaks become real ones. */
export const cleanSlackHtml = (html: string): string =>
  html
    .replace(/<span[^>]*\bclass\s*=\s*["'][^"']*c-mrkdwn__br[^"']*["'][^>]*>\s*<\/span>/gi, '<br>')
    .replace(/\sdata-stringify-[\w-]+(?:\s*=\s*(?:"[^"]*"|'[^']*'))?/gi, '')
    .replace(/\sclass\s*=\s*(?:"[^"]*c-mrkdwn[^"]*"|'[^']*c-mrkdwn[^']*')/gi, '')

/** Only this editor's own chips are taken as chips; those of other programs arrive as their text. */
export function isForeignChipElement(element: Element): boolean {
  const { vxInternalChip, id, label, type, skillChip, vxToolChip, vxContextChip } = (element as HTMLElement).dataset
  const isMention = type === 'at-mention'
  if (!isMention && skillChip === undefined && vxToolChip === undefined && vxContextChip === undefined) return false
  return vxInternalChip !== '1' || (isMention && !(id?.trim() && label?.trim()))
}

/** A prompt that is a command for the shell. */
export const isBashModePrompt = (text: string): boolean => text.trimStart().startsWith('!')

export const pastedUrlPattern = /\bhttps?:\/\/[^\s<>()[\]{}"'`]+/gi
