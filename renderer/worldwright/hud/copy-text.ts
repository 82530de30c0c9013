import type { WorldwrightClientController } from '../client/controller.ts'
import { shareInviteLink } from '../client/share-invite.ts'

/** Passes a link on, in the first way that there is. */
export async function shareLink(game: WorldwrightClientController, url: string): Promise<void> {
  const { name } = game.state.world.manifest
  const { ok, method } = await shareInviteLink({ title: name, text: `Join ${name}`, url })
  if (ok) game.notify(method === 'clipboard' ? 'Copied link' : 'Shared link')
}

/** Says so only when it is copied: pages of unprotected servers have no clipboard. */
export async function copyText(game: WorldwrightClientController, text: string, label: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    game.notify(`Copied ${label}`)
  } catch {
    game.notify(`Could not copy ${label}`, 'warn')
  }
}
