import { collapse, cutTo } from '../../base/one-line.ts'

/** One-line labels for what an agent ran and thought. */

const LONGEST_COMMAND = 52
const LONGEST_HEADLINE = 84

/** A command as it is shown: calls of the cloud's tools by what they do, any other as it was typed. */
export function toolCommandLabel(command: string): string {
  const text = collapse(command)
  const tool = /^vx-mcp call ([\w.-]+)/.exec(text)?.[1]
  if (tool) return Object.hasOwn(cloudToolLabels, tool) ? cloudToolLabels[tool]! : labelOfTool(tool)
  if (/^vx-mcp search\b/.test(text)) {
    const namespace = /--namespace (\S+)/.exec(text)?.[1]?.replace(/^vantrel\./, '')
    return namespace ? `Search ${namespace} tools` : 'Search tools'
  }
  if (/^vx-chats read\b/.test(text)) return 'Read chat thread'
  if (/^vx-chats list\b/.test(text)) return 'List chats'
  return cutTo(text, LONGEST_COMMAND)
}

/** Whether tests are run. Folders, files and messages may be named for them, too. */
export function runsTests(command: string): boolean {
  const [first = ''] = command.trim().split(/\s/, 1)
  if (isToolOfServer(first)) return testingTool.test(first)
  return command
    .replace(/'[^']*'|"[^"]*"/g, '')
    .split(/&&|\|\||[;|\n]/)
    .some((part) => !onlyHandles.test(part) && !installs.test(part) && testing.test(part.replace(withoutTests, '')))
}

/** `github_create_issue Fix the flaky tests` */
const isToolOfServer = (word: string) => word.includes('_') && /^[\w-]+$/.test(word)
const testingTool = /_(?:tests?|vitest|jest|pytest)(?:_|$)/i
const onlyHandles = /^\s*(?:test|cd|ls|cat|head|tail|wc|git|mkdir|touch|rm|cp|mv|sed|e?grep|rg|find|echo|which)\s/
const installs = /\s(?:install|i|add|uninstall|remove)\s/
/** `gradle build -x test`, `mvn test-compile` */
const withoutTests = /\s(?:-x|--exclude-task)\s+\S+|\btest-compile\b/g
const testing = /(?<![\w.])(?:tests?|vitest|jest|pytest|check)(?![\w/]|\S*\.)/i

/** `mail.create_draft` is "Create draft (mail)". */
function labelOfTool(tool: string): string {
  const [name = '', namespace = ''] = tool.split('.').reverse()
  const action = name.replaceAll('_', ' ')
  const isClear = !namespace || namespace === 'vantrel' || action.includes(namespace)
  return capitalized(isClear ? action : `${action} (${namespace})`)
}

const cloudToolLabels: Readonly<Record<string, string>> = {
  'vantrel.drive.list_files': 'List Drive files',
  'vantrel.drive.read_file': 'Read Drive file',
  'vantrel.drive.export_file': 'Read Drive doc',
  'vantrel.drive.get_file': 'Inspect Drive file',
  'vantrel.drive.create_or_update_file': 'Update Drive file',
  'vantrel.drive.update_file': 'Update Drive file',
  'vantrel.drive.create_folder': 'Create Drive folder',
  'vantrel.drive.list_mounts': 'List Drive mounts',
  'vantrel.drive.search_files': 'Search Drive files',
  'vantrel.projects.list': 'List projects',
  'vantrel.projects.get': 'Read project',
  'vantrel.library.add': 'Save to library',
  'vantrel.library.list': 'List library',
  'vantrel.library.read': 'Read library doc',
  'vantrel.library.get': 'Read library doc',
  'vantrel.docs.create': 'Create doc',
  'vantrel.docs.edit': 'Edit doc',
  'vantrel.docs.get': 'Read doc',
  'vantrel.docs.update': 'Update doc',
  'vantrel.docs.read': 'Read doc',
  'vantrel.docs.list': 'List docs',
  'vantrel.mail.list_inbox': 'Check inbox',
  'vantrel.mail.search': 'Search email',
  'vantrel.mail.read': 'Read email',
  'vantrel.mail.create_draft': 'Draft email',
  'vantrel.calendar.list_events': 'Check calendar',
  'vantrel.connectors.list': 'List connectors',
}

/** What a thought is about: the first thing in bold, else its first sentence. */
export function thoughtSummary(text: string): string {
  const bold = /\*\*([^*\n]{3,90})\*\*/.exec(text)?.[1]
  if (bold) return cutTo(collapse(bold).replace(/[:.]+$/, ''), LONGEST_HEADLINE)
  const lines = text.split('\n').map((line) => line.replace(/^[\s#>*`-]+/, '').trim())
  const line = lines.find(Boolean) ?? ''
  const sentence = /^.{8,84}?[.!?](?=\s|$)/.exec(line)?.[0] ?? line
  return cutTo(collapse(sentence.replace(/[*`]/g, '')), LONGEST_HEADLINE)
}

/** The first two, and how many more there are. */
export const namesInShort = (names: readonly string[]): string =>
  names.slice(0, 2).join(', ') + (names.length > 2 ? ` +${names.length - 2}` : '')

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
