import { desktopShell } from '../shell.ts'

/** Developers get a small bitcoin wallet with `VX_DEV_WALLET=1`. No installed program has one. */
export const isDevWalletOn = ({ NODE_ENV, VX_DEV_WALLET } = process.env): boolean =>
  VX_DEV_WALLET === '1' && NODE_ENV !== 'production' && !desktopShell.app.isPackaged
