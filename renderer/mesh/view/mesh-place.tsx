/*
 * Places the mesh page in the app: it gets the account id only while the state is 'signed_in',
 * otherwise null, and its events become app messages. The id is also the key, so another account
 * mounts the page anew.
 */
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { MeshPage } from './mesh-page.tsx'

interface MeshPlaceProps {
  readonly model: AppModel
  readonly onMessage: (message: AppMsg) => void
}

/** The mesh in the place of the conversation. */
export const MeshPlace = ({ model: { authAccountId, authState }, onMessage }: MeshPlaceProps) => (
  <MeshPage
    key={authAccountId}
    account={authState === 'signed_in' ? authAccountId : null}
    onWantedSignIn={() => onMessage(AppMsg.RequestedSignInFromLocalOnly())}
    onWentBack={() => onMessage(AppMsg.MeshClosedView())}
  />
)
