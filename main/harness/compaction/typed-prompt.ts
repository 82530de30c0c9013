import { FILE_ANALYSIS_PROMPT, imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import { typedPrompt as withoutAttachments, withoutRecall } from '#shared/text/prompt-context.ts'
import { isCheckpoint, isCompactedContextText, summaryHeadings } from '../core/checkpoint.ts'

/** Begins the message that tells a session what was said before on other computers. */
export const cloudHistoryTitle = 'Prior conversation history synced from Vantrel Cloud:'

/**
 * What a person has typed of a message of the user, "" when that is nothing. Only this may become a goal, a rule or a
 * title: such a message also brings notes of the program, documents and knowledge, and some are not the person's at all.
 */
export const typedPrompt = (text: string): string => withoutAttachments(sentIn(text))

/** Stands for the wish of a person who has pasted or attached something without a word. Else an older one would come back. */
export const wordlessRequest = 'Look at what was attached last. You may have asked for it.'

/** What a person wants with a message, "" when it isn't theirs. */
export function requestOf(text: string): string {
  const sent = sentIn(text)
  const typed = withoutAttachments(sent)
  return standIns.includes(typed) ? withoutRecall(sent) && wordlessRequest : typed
}

/** What a prompt says whose person has typed nothing. */
const standIns = ['', imageAnalysisPrompt(1), imageAnalysisPrompt(2), FILE_ANALYSIS_PROMPT]

function sentIn(text: string): string {
  if (isCheckpoint(text) || isCompactedContextText(text) || text.startsWith(cloudHistoryTitle)) return ''
  const [, forkDirective] = /<fork_directive>\n([\s\S]*)\n<\/fork_directive>/.exec(text) ?? []
  const said = (forkDirective ?? text).replace(programBlocks, '').replace(programLines, '').trim()
  return cutAt(said.replace(engineOpening, ''), restoredSections)
}

/** Reminders, briefings, and what ended in the background. One that was cut in the middle has no end. */
const programBlocks = /<(system-reminder|background-result|step_zero_briefing)\b[\s\S]*?(?:<\/\1>|$)/g
/** What the harness tells an agent that wants to end its turn too early, and a question that was answered without one. */
const programLines =
  /^\[(?:Fast-path lookup context|Receipt Grounding Check|Goal Verification Gate|ToolPulse:|PMCoder)[^\n]*$/gm
/** The engine's words in front of what a person or another agent wants done. */
const engineOpening =
  /^(?:You (?:were at work on this when the checkpoint was written\. Go on with it:|are a subagent spawned by another session\.)\s*)+/

/** The harness adds them below a prompt or a summary. */
export const restoredSections = [`\n${summaryHeadings.workingSet}`, `\n\n${summaryHeadings.knowledge}`]

/** The text before the first of these marks, which may also open it. */
export function cutAt(text: string, marks: readonly string[]): string {
  const inside = text.trim()
  if (marks.some((mark) => inside.startsWith(mark.trimStart()))) return ''
  const places = marks.map((mark) => inside.indexOf(mark)).filter((place) => place >= 0)
  return inside.slice(0, Math.min(inside.length, ...places)).trimEnd()
}
