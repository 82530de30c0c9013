import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { TypedCommand } from '../../host/feature.ts'
import { parseExecCommand, parseInferCommand } from './parse-commands.ts'
import * as replies from './routing-replies.ts'
import type { SplitRouting } from './split-routing.ts'

/** `/infer` and `/exec`, as a person types them. */
export const routingCommands = (routing: SplitRouting) => ({
  infer: answering((typed) => infer(routing, typed)),
  exec: answering((typed) => exec(routing, typed)),
})

/** A failure is an answer, too, and never repeats an invite. Whoever stops the command doesn't wait for it. */
const answering =
  (answer: (typed: TypedCommand) => Promise<string>) =>
  async (typed: TypedCommand): Promise<string> => {
    const stopped = Promise.withResolvers<string>()
    typed.signal.addEventListener('abort', () => stopped.resolve(''), { once: true })
    try {
      return await Promise.race([answer(typed), stopped.promise])
    } catch (error) {
      return `Split routing error: ${redactCloudTunnelInvites(messageOf(error))}`
    }
  }

async function infer(routing: SplitRouting, { conversationId, signal, text }: TypedCommand): Promise<string> {
  const { router } = routing
  const asked = parseInferCommand(text)
  switch (asked.action) {
    case 'help':
      return replies.inferHelp
    case 'status':
      return replies.inferStatus(
        routing.describeSplitRoutingTargets(conversationId),
        router.getActiveCloudSummary(conversationId),
      )
    case 'list': {
      const hosts = await router.refreshHosts({ force: true })
      return replies.inferList(routing.describeSplitRoutingTargets(conversationId), hosts)
    }
    case 'connect': {
      if (!asked.invite) return replies.inviteUsage
      const cloud = await router.connectCloudTunnelInvite(asked.invite, conversationId, signal)
      routing.chooseAgent()
      return replies.cloudConnected(cloud, routing.tell(conversationId).executionCwd)
    }
    case 'disconnect': {
      const wasConnected = router.getActiveCloudSummary(conversationId) !== null
      await routing.applyInferenceTarget('local', conversationId)
      return replies.cloudDisconnected(wasConnected)
    }
    case 'qualify': {
      const found = await routing.qualifyInferenceHost(asked.target)
      if ('error' in found) return `Qualification failed: ${found.error}`
      return replies.hostQualified(found)
    }
    case 'set':
      return replies.inferSwitched(await routing.applyInferenceTarget(asked.target, conversationId, signal))
  }
}

async function exec(routing: SplitRouting, { conversationId, signal, text }: TypedCommand): Promise<string> {
  const asked = parseExecCommand(text)
  if (asked.action === 'set') {
    return replies.execSwitched(await routing.applyExecutionTarget(asked.target, asked.cwd, conversationId, signal))
  }
  return replies.execStatus(routing.describeSplitRoutingTargets(conversationId), await routing.router.refreshHosts())
}
