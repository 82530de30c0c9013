import { component, navigate, once, tagged } from '#platform/page/index.ts'
import { type MeshPageTab, normalizeMeshTab } from '../../../mesh/tabs.ts'
import { MeshPage } from '../../../mesh/view/mesh-page.tsx'
import { site } from '../app-routes.ts'

interface MeshRouteShape {
  props: {
    /** The tab as the address names it. */
    readonly name?: string
    /** The id of who is signed in, or null. */
    readonly account: string | null
  }
  model: {}
  messages: { WentTo: { readonly href: string; readonly replace?: boolean } }
  events: {}
}
const Msg = tagged<MeshRouteShape['messages']>()

/** The mesh as a page of the web, with an address for each of its tabs. */
export const MeshRoute = component<MeshRouteShape>('MeshRoute', {
  init: () => ({}),
  subscriptions: (_, { name }) => {
    const tab = normalizeMeshTab(name)
    // The address of the wallet, where there is none.
    const isMoved = tab === 'credits' && name !== tab
    return [isMoved && once('MeshRoute/Moved', Msg.WentTo({ href: addressOf(tab), replace: true }))]
  },
  update: { WentTo: (model, to) => [model, navigate(to)] },
  view({ props: { account, name }, send }) {
    const goTo = (href: string) => send(Msg.WentTo({ href }))
    return (
      <MeshPage
        tab={normalizeMeshTab(name)}
        account={account}
        standsAlone
        onChoseTab={({ tab }) => goTo(addressOf(tab))}
        onWentBack={() => goTo(site.href({ _tag: 'ChatIndex' }))}
        onWantedSignIn={() => goTo(site.href({ _tag: 'Login', next: '/mesh' }))}
      />
    )
  },
})

const addressOf = (tab: MeshPageTab) => site.href(tab === 'earn' ? { _tag: 'Mesh' } : { _tag: 'MeshTab', tab })
