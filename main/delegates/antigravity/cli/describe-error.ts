import { recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'

/** What a failure of the agent's program means for people. `what` couldn't be run. */
export const describeAntigravityError = (error: unknown, what: string): string =>
  isNodeMissing(error)
    ? `Node.js is required on PATH to run ${what}. Install Node.js and ensure 'node' is available on PATH.`
    : messageOf(error).replace(ended, 'Antigravity has ended')

/** How the protocol's own error begins. */
const ended = /^\[acp:\w+\] (?:exit: )?ACP child process exited/

/** Some copies are scripts, and then systems and shells complain in words of their own. */
const complaints = [
  /spawn\s+node(?:\.exe)?\s+ENOENT/i,
  /env:\s+['"‘]?node['"’]?:\s+No\s+such\s+file\s+or\s+directory/i,
  /node:\s+(?:command\s+)?not\s+found/i,
  /'node'\s+is\s+not\s+recognized\s+as\s+an\s+internal\s+or\s+external\s+command/i,
]

function isNodeMissing(error: unknown): boolean {
  const { cause, stderr } = recordOf(error) ?? {}
  const text = [messageOf(error), stderr].join('\n')
  return complaints.some((complaint) => complaint.test(text)) || (cause !== undefined && isNodeMissing(cause))
}
