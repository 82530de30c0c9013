import type { CommandPart } from './command-parts.ts'

/** They find programs by their names. */
const finders = ['ps', 'pgrep', 'pidof']
const endingContainers = /\b(?:docker|podman)(?: container)? (?:kill|pause|restart|rm|stop)\b/
const allContainers = /^(?:docker|podman)(?: container)? (?:ls|ps)(?: -[aq]+| --all| --quiet)*$/

/**
 * Whether a command ends what others have started, among all that these commands find: `kill $(pgrep node)` does what
 * `pkill node` does.
 */
export function endsByName({ words }: CommandPart, finding: readonly (CommandPart | undefined)[]): boolean {
  const isFinder = (part?: CommandPart): boolean =>
    part !== undefined && (finders.includes(part.words[0] ?? '') || isFinder(part.source))
  return (
    (words.includes('kill') && finding.some(isFinder)) ||
    (endingContainers.test(words.join(' ')) && finding.some((part) => allContainers.test(part?.words.join(' ') ?? '')))
  )
}
