/** Skills of Claude Code, which people name as `$review` and which Claude Code takes as `/review` at the very beginning. */
const name = String.raw`[A-Za-z][\w-]*`
const leading = new RegExp(String.raw`^\$(${name})(?=\s|$)`)
const anywhere = new RegExp(String.raw`(?:^|\s)\$${name}(?=[\s.,!?;:)]|$)`)

export const callLeadingSkill = (text: string): string => text.trim().replace(leading, '/$1')

/** What stands between two `$$` is a formula. */
export const mentionsSkill = (text: string): boolean => anywhere.test(text.replace(/\$\$[\s\S]*?\$\$/g, ' '))
