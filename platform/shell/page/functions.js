// The functions whose text is sent to pages. `functions.d.ts` declares them without the types of a document, which the
// main process doesn't have.

export { copyText } from './copy-text.ts'
export { createFileChooser } from './file-chooser.ts'
export { isolatedHalf } from './isolated.ts'
export { createMenuView } from './menu-view.ts'
export { showMessageBox } from './message-box.ts'
export { notify } from './notify.ts'
export { pageHalf } from './port.ts'
export { watchKeys } from './watch-keys.ts'
export { watchTheme } from './watch-theme.ts'
