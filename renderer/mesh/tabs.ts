import { isWalletOn } from '../wallet/wallet-switch.ts'

/** In the order in which the page offers them. */
const tabs = [
  { value: 'earn', label: 'Earn' },
  { value: 'network', label: 'Network' },
  { value: 'playground', label: 'Playground' },
  { value: 'forge', label: 'Forge' },
  { value: 'api', label: 'API' },
  { value: 'credits', label: 'Credits' },
  { value: 'wallet', label: 'Wallet' },
] as const

export type MeshPageTab = (typeof tabs)[number]['value']

export const offeredTabs = () => tabs.filter(({ value }) => value !== 'wallet' || isWalletOn())

/** The tab that an address names, or what is shown instead. */
export function normalizeMeshTab(name = ''): MeshPageTab {
  const wanted = name.trim().toLowerCase()
  const found = offeredTabs().find(({ value }) => value === wanted)
  return found?.value ?? (wanted === 'wallet' ? 'credits' : 'earn')
}
