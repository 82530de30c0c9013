import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import type { PendingPermission } from '#shared/contracts/questions.ts'
import { type ActivityCategory, type ActivityRowFacts, describeActivityItem } from '../activity/describe-item.ts'
import { capitalized } from '../activity/step-labels.ts'

/** What an approval is about, in words. */
export interface WantedCall {
  readonly title: string
  /** Why the person is asked, in sentences. */
  readonly reasons: readonly string[]
  /** What it is wanted for: files, commands, addresses. */
  readonly targets: readonly string[]
  /** The button that allows it for good, with all that it covers. */
  readonly always: string
}

export function wantedCall(permission: PendingPermission): WantedCall {
  const { action, command, input = {}, message, reasons = [], resources } = permission
  const said = withoutTarget(message.trim(), resources)
  const always = `Always allow${coveredBy(permission)}`
  const call = command ? describeActivityItem({ id: '', kind: 'command', command }) : undefined
  const use = toolUse(action)
  if (use && handover.test(action)) {
    return { title: `${use}?`, reasons, targets: call ? [call.fullTarget] : resources, always }
  }
  if (use) {
    const why = said.replace(`[${action}]`, () => '').trim()
    return {
      title: `${use}?`,
      reasons: [...reasons, ...(why ? [`The agent says: ${why}`] : [])],
      targets: Object.entries(input).map(argumentLine),
      always: 'Always allow this tool',
    }
  }
  const isOutside = action === 'external_directory'
  const title =
    (isOutside && call && titlesOutside[call.category]) ||
    titles[action]?.replace('this file', (file) => (resources.length > 1 ? 'these files' : file))
  return {
    title: title || said || `Allow ${action.replaceAll('_', ' ')}?`,
    // Where it happens, or for whom.
    reasons: title && said ? [`${said.replace(/^\[(.+)\] \w+$/, '$1')}.`, ...reasons] : reasons,
    targets: targetsOf(permission, call),
    always,
  }
}

/** What it is to use a tool of a server or another agent, in words; undefined for the program's own tools. */
export function toolUse(action: string): string | undefined {
  const [, helper] = handover.exec(action) ?? []
  if (helper) return `Hand a task to ${capitalized(helper)}`
  const [, server, tool] = /^mcp\.([^.]+)\.(.+)$/.exec(action) ?? []
  return server && tool && `Use ${tool.replaceAll('_', ' ')} of ${server}`
}

function targetsOf({ action, resources }: PendingPermission, call?: ActivityRowFacts): readonly string[] {
  if (action === 'webfetch') return resources.map(legibleAddress)
  // A search is told by its pattern, which doesn't say where it looks.
  const isFileOutside = action === 'external_directory' && call?.category === 'read'
  return isFileOutside ? fileOutside(call.fullTarget, resources) : resources
}

/** With letters beyond ASCII in place of `%D0%9C`: the person judges what the address would carry. */
const legibleAddress = (address: string) =>
  address.replace(/(?:%[89a-f][\da-f])+/gi, (codes) => {
    try {
      return decodeURIComponent(codes).replace(unseen, encodeURIComponent)
    } catch {
      return codes // of an old encoding
    }
  })

/** What has no shape of its own, or turns the order of others round. */
const unseen = /[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu

const argumentLine = ([name, value]: [string, unknown]) =>
  `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`

/** Behind a link, the file lies in another folder than its path says. */
const fileOutside = (file: string, folders: readonly string[]) => [
  file,
  ...folders.filter((folder) => !`${file}/`.startsWith(folder.replace(/\*$/, ''))),
]

const handover = new RegExp(`^mcp\\.${EXTERNAL_AGENTS}\\.delegate_(\\w+)$`)

/** Notifications tell all in one line; the card shows by itself what something is wanted for. */
const withoutTarget = (message: string, [target]: readonly string[]) =>
  target ? message.replace(`: ${target}`, () => '') : message

/** Nothing for agents from outside, who keep their own rules, nor where it covers more than what is asked for now. */
function coveredBy({ action, always: [first = '', ...others] = [] }: PendingPermission): string {
  if (!first || first === '*') return ''
  if (action === 'shell' || action === 'bash') return ' this command'
  if (action === 'webfetch') return ` ${URL.parse(first)?.host ?? 'this site'}`
  if (!['external_directory', 'read', 'edit', 'write', 'glob', 'grep'].includes(action)) return ' this'
  const place = first.endsWith('/*') ? 'folder' : 'file'
  return others.length > 0 ? ` these ${place}s` : ` this ${place}`
}

const titlesOutside: Readonly<Partial<Record<ActivityCategory, string>>> = {
  read: 'Read this file?',
  search: 'Search here?',
  glob: 'List files here?',
}

const titles: Readonly<Record<string, string>> = {
  external_directory: 'Look outside the project folder?',
  shell: 'Run this command?',
  read: 'Read this file?',
  edit: 'Change this file?',
  write: 'Write this file?',
  webfetch: 'Open this page?',
  websearch: 'Search the web?',
  delegate_agent: 'Hand this task to another agent?',
}
