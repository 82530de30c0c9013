// What a page may ask of the main process is defined here, on `window`, before the page's own scripts run.
// No page asks for anything yet.
export {}
