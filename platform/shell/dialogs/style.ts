export const fontAddress = '/inter.woff2'

/** The look of the shell's own dialogs: that of the application. */
export const style = `
@font-face { font-family: 'Inter Variable'; font-weight: 100 900; src: url(${fontAddress}) }
* { box-sizing: border-box; margin: 0 }
html { height: 100%; color-scheme: dark; background: #0e0e11; color: #f5f5f7; cursor: default; user-select: none }
html, button, input, select { font: 13px/20px 'Inter Variable', Inter, system-ui, sans-serif }
body { height: 100% }
:focus-visible { outline: 2px solid rgb(255 255 255 / .4); outline-offset: 1px }
footer { display: flex; justify-content: flex-end; gap: 8px }

button, input {
  height: 32px; padding: 0 14px; border: 1px solid rgb(255 255 255 / .08); border-radius: 8px;
  background: #141418; color: inherit;
}
button:hover { background: #1c1c21 }
button.default { border-color: transparent; background: #f5f5f7; color: #09090b; font-weight: 500 }
button.default:hover { background: #fff }
input:focus-visible, select:focus-visible { outline: 0; border-color: rgb(255 255 255 / .24) }
input { flex: 1; min-width: 0; padding: 0 10px; background: #09090b }

.message { display: grid; grid-template-columns: auto 1fr; gap: 6px 14px; padding: 20px }
.message::before { grid-row: span 2; width: 32px; height: 32px; border-radius: 50%; text-align: center; font: 600 18px/32px system-ui }
.message.info::before { content: 'i'; background: rgb(122 162 196 / .16); color: #7aa2c4 }
.message.warning::before { content: '!'; background: rgb(245 158 11 / .16); color: #f59e0b }
.message h1 { align-self: center; font-size: 15px; font-weight: 600; overflow-wrap: anywhere }
.message p { grid-column: 2; color: #a1a1a6; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text }
.message footer { grid-column: 1 / -1; padding-top: 14px }

.chooser { display: flex; flex-direction: column; gap: 12px; height: 100%; padding: 16px }
.chooser header, .chooser label { display: flex; align-items: center; gap: 8px }
.chooser [hidden] { display: none }
.chooser #up { width: 32px; padding: 0 }
.chooser select {
  flex: 1; min-height: 0; padding: 4px; overflow-y: auto; scrollbar-width: thin; border: 1px solid rgb(255 255 255 / .08); border-radius: 12px;
  background: #09090b; color: #a1a1a6;
}
.chooser option { padding: 4px 10px; border-radius: 8px }
.chooser .folder { color: #f5f5f7 }
/* The browser paints its own colours over plain ones. */
.chooser option:checked { background: linear-gradient(#2a2a30, #2a2a30); -webkit-text-fill-color: #f5f5f7 }
.chooser #problem { color: #f06458 }
.chooser #problem:empty { display: none }
`
