import type { ShellWindow } from '#platform/shell/types.ts'

export interface PopoutOptions {
  readonly open: () => ShellWindow
  /** Hears whether the window is open, whenever that changes. */
  readonly onChange: (poppedOut: boolean) => void
  /** While this is false, the window closes instead of opening. */
  readonly mayOpen?: () => boolean
}

/** A part of the page in a window of its own, of which there is at most one. */
export class Popout {
  readonly #options: PopoutOptions
  #window: ShellWindow | null = null

  constructor(options: PopoutOptions) {
    this.#options = options
  }

  isOpen(): boolean {
    return this.#window !== null
  }

  /** Gives whether the window is open now. */
  setPoppedOut(poppedOut: boolean): boolean {
    const { open, onChange, mayOpen = () => true } = this.#options
    if (!poppedOut || !mayOpen()) this.closeIfOpen()
    else if (this.#window) this.#window.focus()
    else {
      const window = open()
      this.#window = window
      window.on('closed', () => this.#forget(window))
      onChange(true)
    }
    return this.isOpen()
  }

  closeIfOpen(): void {
    const window = this.#window
    if (!window) return
    this.#forget(window)
    window.close()
  }

  /** It may have been replaced meanwhile. */
  #forget(window: ShellWindow) {
    if (this.#window !== window) return
    this.#window = null
    this.#options.onChange(false)
  }
}

/** What the windows are opened with. They lie beside the main window's usual place. */
export const popoutWindows = {
  inferenceHud: {
    title: 'Inference HUD',
    entryHtml: 'index.html?mode=qwen4-3d-popout',
    width: 860,
    height: 740,
    offsetPx: 42,
  },
  surgeryStudio: {
    title: 'Vadivez Arazor',
    entryHtml: 'index.html?mode=surgery-3d-popout',
    width: 1080,
    height: 820,
    offsetPx: 54,
  },
} as const
