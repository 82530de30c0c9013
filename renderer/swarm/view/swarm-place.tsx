import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { SwarmMonitor } from '../stage/monitor.tsx'
import { SwarmScreen } from './swarm-screen.tsx'

interface SwarmPlaceProps {
  readonly model: AppModel
  readonly onMessage: (message: AppMsg) => void
}

/** The swarm in the place of the conversation: this computer's, or what the account's computers tell of theirs. */
export const SwarmPlace = ({ model, onMessage }: SwarmPlaceProps) =>
  hasDesktopBridge() ? (
    <SwarmScreen
      models={model.localModel}
      modelError={model.localModelError}
      speeds={model.swarmSpeeds}
      account={model.authState === 'signed_in' ? model.authAccountId : null}
      onTold={({ message }) => onMessage(message)}
    />
  ) : (
    <SwarmMonitor hosts={model.env.hosts} onWantedNews={() => onMessage(AppMsg.EnvRefreshedAll())} />
  )
