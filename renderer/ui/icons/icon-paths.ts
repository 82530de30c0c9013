/*
 * Keeps the path data of the icons in one table, from the icon's name to a list of SVG `d`
 * strings, each to be drawn as a path of its own. Entries are written out, taken from the logo's
 * file, or made by small helpers for circles, dots and rays. The helpers run once, while the
 * module loads, so the table holds plain strings afterwards. They have to stay function
 * declarations: hoisting lets the table call them from above, where a `const` function would not
 * be ready yet. The type and the list of names derive from the table's keys.
 */
import { logoIconPaths } from './logo.ts'

/**
 * The icons, each as the lines to be stroked in a box of 24 units. They are drawn with one hand: frames have plain
 * corners, which the round joins soften; what is round in the world is round here. Long straight lines avoid multiples
 * of 3, where they would lie between two pixels of an icon that is 16 pixels wide.
 */
export const iconPaths = {
  check: ['M5 13l4 4L19 7'],
  copy: ['M8 8h12v12H8z', 'M16 4H4v12'],
  'chevron-down': ['M6 9l6 6l6 -6'],
  'chevron-up': ['M6 15l6 -6l6 6'],
  'chevron-left': ['M15 6l-6 6l6 6'],
  'chevron-right': ['M9 6l6 6l-6 6'],
  'chevrons-up-down': ['M7 9l5 -5l5 5', 'M7 15l5 5l5 -5'],
  x: ['M18 6l-12 12', 'M6 6l12 12'],
  plus: ['M12 5v14', 'M5 12h14'],
  minus: ['M5 12h14'],
  sun: [circle(12, 12, 4), ...rays(7, 9)],
  moon: ['M20.3 14.4A8.7 8.7 0 1 1 9.6 3.7A7 7 0 0 0 20.3 14.4z'],
  info: [circle(12, 12, 9), 'M12 11v5.5', dot(12, 7.7)],
  warning: ['M12 3.5L21.5 20h-19z', 'M12 10v4.5', dot(12, 17)],
  'check-circle': [circle(12, 12, 9), 'M8 12.5l3 3l5 -6'],
  'alert-circle': [circle(12, 12, 9), 'M12 7.5V13', dot(12, 16.3)],
  terminal: ['M4 6l6 6l-6 6', 'M12.5 19H20'],
  sparkles: [
    'M10.5 5c.8 5 3 7.2 8 8c-5 .8 -7.2 3 -8 8c-.8 -5 -3 -7.2 -8 -8c5 -.8 7.2 -3 8 -8z',
    'M18.5 2.5v5',
    'M16 5h5',
  ],
  send: ['M21 3l-6.5 18l-4 -7.5l-7.5 -4z', 'M21 3L10.5 13.5'],
  stop: ['M5.5 5.5h13v13h-13z'],
  shield: ['M12 2.8l8 3.2v5.5c0 4.6 -2.9 7.9 -8 9.7c-5.1 -1.8 -8 -5.1 -8 -9.7V6z'],
  code: ['M8.5 6.5L3 12l5.5 5.5', 'M15.5 6.5L21 12l-5.5 5.5'],
  search: [circle(10.5, 10.5, 6.5), 'M15.3 15.3l5.2 5.2'],
  filter: ['M3.5 5h17L14 12.5v7l-4 -2.5v-4.5z'],
  calendar: ['M4 5h16v15H4z', 'M4 10h16', 'M8 2.5V7', 'M16 2.5V7'],
  sliders: ['M4 8h7.5', circle(14, 8, 2.5), 'M16.5 8H20', 'M4 16h3.5', circle(10, 16, 2.5), 'M12.5 16H20'],
  layers: ['M12 4l9 4.75l-9 4.75l-9 -4.75z', 'M3 14.75l9 4.75l9 -4.75'],
  palette: [
    'M12 3a9 9 0 1 0 0 18c1.7 0 2.3 -1.3 1.8 -2.7c-.6 -1.7 .4 -3.1 2.2 -3.1h1.9c1.9 0 3.1 -1.3 3.1 -3.3c0 -5 -4 -8.9 -9 -8.9z',
    dot(7.5, 12),
    dot(9.5, 8),
    dot(14.2, 7.5),
  ],
  'external-link': ['M14 4h6v6', 'M20 4l-9 9', 'M10 5H4v15h15v-6'],
  menu: ['M4 7h16', 'M4 12h16', 'M4 17h16'],
  settings: [
    'M9.9 5.5L10.2 2.7A9.5 9.5 0 0 1 13.8 2.7L14.1 5.5A6.8 6.8 0 0 1 16.6 6.9L19.2 5.8A9.5 9.5 0 0 1 21 8.9L18.7 10.6A6.8 6.8 0 0 1 18.7 13.4L21 15.1A9.5 9.5 0 0 1 19.2 18.2L16.6 17.1A6.8 6.8 0 0 1 14.1 18.5L13.8 21.3A9.5 9.5 0 0 1 10.2 21.3L9.9 18.5A6.8 6.8 0 0 1 7.4 17.1L4.8 18.2A9.5 9.5 0 0 1 3 15.1L5.3 13.4A6.8 6.8 0 0 1 5.3 10.6L3 8.9A9.5 9.5 0 0 1 4.8 5.8L7.4 6.9A6.8 6.8 0 0 1 9.9 5.5z',
    circle(12, 12, 3),
  ],
  user: [circle(12, 8, 4.2), 'M4 20.5c.8 -3.9 3.7 -5.8 8 -5.8s7.2 1.9 8 5.8'],
  bot: ['M4 8.5h16V20H4z', 'M12 8.5V4', 'M10 4h4', 'M8.25 13v2.5', 'M15.75 13v2.5'],
  'file-text': ['M13.5 2.5H5v19h14V8z', 'M13.5 2.5V8H19', 'M8.5 13h7', 'M8.5 17h7'],
  trash: ['M4 7h16', 'M9 7V3.5h6V7', 'M6 7l1 13.5h10L18 7', 'M9.75 11v5.5', 'M14.25 11v5.5'],
  refresh: ['M20 11A8 8 0 0 0 5.5 7.5', 'M5 3v5h5', 'M4 13a8 8 0 0 0 14.5 3.5', 'M19 21v-5h-5'],
  inbox: ['M4 13l3 -8h10l3 8v6H4z', 'M4 13h5l1.5 2.5h3L15 13h5'],
  'arrow-left': ['M20 12H4', 'M10 6l-6 6l6 6'],
  'panel-left': ['M4 5h16v14H4z', 'M10 5v14'],
  'panel-right': ['M4 5h16v14H4z', 'M14 5v14'],
  folder: ['M2.5 5H9l2.5 3h10v11h-19z'],
  'git-branch': ['M7 4v11', circle(7, 17.5, 2.5), circle(17, 6.5, 2.5), 'M17 9a8.5 8.5 0 0 1 -7.5 8.5'],
  'git-diff': ['M5 6h6', 'M8 3v6', 'M5 18h6', 'M14 5h5', 'M14 12h5', 'M14 19h5'],
  pin: ['M8 3.5h8', 'M9.5 3.5V10L6 14.5h12L14.5 10V3.5', 'M12 14.5V21'],
  archive: ['M2.5 4h19v5h-19z', 'M4 9v11h16V9', 'M10 13h4'],
  command: ['M9 9V6.5A2.5 2.5 0 1 0 6.5 9h11A2.5 2.5 0 1 0 15 6.5v11a2.5 2.5 0 1 0 2.5 -2.5h-11A2.5 2.5 0 1 0 9 17.5z'],
  activity: ['M3 12h4l3 -8l4 16l3 -8h4'],
  'message-square': ['M4 4h16v13H9l-5 4z'],
  clock: [circle(12, 12, 9), 'M12 7v5l3.5 2'],
  database: [
    'M4.5 6a7.5 3 0 1 0 15 0a7.5 3 0 1 0 -15 0',
    'M4.5 6v12c0 1.7 3.4 3 7.5 3s7.5 -1.3 7.5 -3V6',
    'M4.5 12c0 1.7 3.4 3 7.5 3s7.5 -1.3 7.5 -3',
  ],
  cloud: ['M7 19a4.6 4.6 0 0 1 -.8 -9.1a6 6 0 0 1 11.6 .6A4.3 4.3 0 0 1 17 19z'],
  'arrow-up': ['M12 20V4', 'M6 10l6 -6l6 6'],
  'arrow-up-right': ['M7 17L17 7', 'M8 7h9v9'],
  loader: rays(5, 9),
  brain: [
    'M12 5.2a3 3 0 0 0 -5.8 .6a3.6 3.6 0 0 0 -2 5.9a3.6 3.6 0 0 0 1.6 6.1a3.3 3.3 0 0 0 6.2 .7z',
    'M12 5.2a3 3 0 0 1 5.8 .6a3.6 3.6 0 0 1 2 5.9a3.6 3.6 0 0 1 -1.6 6.1a3.3 3.3 0 0 1 -6.2 .7',
    'M12 10.5a3.6 3.6 0 0 1 -3.6 -1.2',
    'M12 14.5a3.6 3.6 0 0 0 3.6 -1.2',
  ],
  globe: [
    circle(12, 12, 9),
    'M3 12h18',
    'M12 3c2.7 2.5 4 5.5 4 9s-1.3 6.5 -4 9c-2.7 -2.5 -4 -5.5 -4 -9s1.3 -6.5 4 -9z',
  ],
  circle: ['M12 12m-9 0a9 9 0 1 0 18 0a9 9 0 1 0 -18 0'],
  'list-checks': ['M3.5 7l2 2l3.5 -4', 'M13 7h7.5', 'M3.5 17l2 2l3.5 -4', 'M13 17h7.5'],
  home: ['M3.5 11L12 3.5l8.5 7.5', 'M6 9v11h12V9', 'M10 20v-6h4v6'],
  'square-pen': ['M11 5H4v15h15v-7', 'M18.5 2.5l3 3L13 14l-4 1l1 -4z'],
  'more-horizontal': [circle(5, 12, 1), circle(12, 12, 1), circle(19, 12, 1)],
  'log-out': ['M10 4H4v16h6', 'M9.5 12H20', 'M15.5 7.5L20 12l-4.5 4.5'],
  'arrow-down': ['M12 4v16', 'M6 14l6 6l6 -6'],
  paperclip: [
    'M20 11l-8 8a5 5 0 0 1 -7.1 -7.1l8.3 -8.3a3.3 3.3 0 0 1 4.7 4.7l-8.2 8.2a1.6 1.6 0 0 1 -2.3 -2.3l7.3 -7.3',
  ],
  image: ['M4 4h16v16H4z', circle(9, 9, 1.5), 'M4 17l4.5 -4l7 7', 'M13 17.5l3 -3l4 4'],
  'rotate-ccw': ['M4.5 9.5A8 8 0 1 1 4 13', 'M4 4v5.5h5.5'],
  users: [
    circle(9, 8, 3.8),
    'M2 20c.6 -3.7 3 -5.5 7 -5.5s6.4 1.8 7 5.5',
    'M15.5 4.4a3.8 3.8 0 0 1 0 7.2',
    'M18.5 15c2 .8 3.1 2.4 3.5 5',
  ],
  'user-plus': [circle(9.5, 8, 4), 'M2 20.5c.7 -3.8 3.4 -5.7 7.5 -5.7s6.8 1.9 7.5 5.7', 'M19 8.25v6', 'M16 11.25h6'],
  briefcase: ['M2.5 7h19v13h-19z', 'M8.5 7V3.5h7V7', 'M2.5 13h19'],
  'folder-plus': ['M2.5 5H9l2.5 3h10v11h-19z', 'M12 11.5v5', 'M9.5 14h5'],
  'credit-card': ['M2.5 5h19v14h-19z', 'M2.5 10h19', 'M6 14.5h3.5'],
  mic: ['M8.5 6.5a3.5 3.5 0 0 1 7 0V11a3.5 3.5 0 0 1 -7 0z', 'M5 11a7 7 0 0 0 14 0', 'M12 18v3'],
  'mic-off': [
    'M3.5 3.5l17 17',
    'M8.5 6.2a3.5 3.5 0 0 1 7 .3v5',
    'M8.5 11a3.5 3.5 0 0 0 2.8 3.4',
    'M5 11a7 7 0 0 0 7 7v3',
    'M19 11a7 7 0 0 1 -.8 3.3',
  ],
  'volume-2': ['M3.5 9.5v5h3l5 4.5V5l-5 4.5z', 'M15.5 9a4.5 4.5 0 0 1 0 6', 'M18 6a9 9 0 0 1 0 12'],
  'volume-x': ['M3.5 9.5v5h3l5 4.5V5l-5 4.5z', 'M16 9.5l5 5', 'M21 9.5l-5 5'],
  radio: [
    circle(12, 12, 1.8),
    'M8 16a5.7 5.7 0 0 1 0 -8',
    'M16 8a5.7 5.7 0 0 1 0 8',
    'M5 19a9.9 9.9 0 0 1 0 -14',
    'M19 5a9.9 9.9 0 0 1 0 14',
  ],
  key: [circle(7.5, 16.5, 4), 'M10.4 13.6L20 4', 'M15 9l3 3', 'M18 6l2.5 2.5'],
  laptop: ['M4.5 4.5h15V16h-15z', 'M2 19h20'],
  lock: ['M5 11h14v9.5H5z', 'M8 11V7.5a4 4 0 0 1 8 0V11'],
  monitor: ['M2.5 4h19v13h-19z', 'M12 17v3.5', 'M8 20.5h8'],
  tablet: ['M5 2.5h14v19H5z', 'M11 18h2'],
  smartphone: ['M7 2.5h10v19H7z', 'M11.3 18h1.4'],
  'rotate-cw': ['M19.5 9.5A8 8 0 1 0 20 13', 'M20 4v5.5h-5.5'],
  crosshair: [circle(12, 12, 8), 'M12 2v5', 'M12 17v5', 'M2 12h5', 'M17 12h5'],
  pencil: ['M4 20l1 -4.5L16.5 4L20 7.5L8.5 19z', 'M14 6.5l3.5 3.5'],
  camera: ['M2.5 7.5H7l2 -3h6l2 3h4.5V19h-19z', circle(12, 13, 3.5)],
  'maximize-2': ['M14 4h6v6', 'M20 4l-6.5 6.5', 'M10 20H4v-6', 'M4 20l6.5 -6.5'],
  'minimize-2': ['M20 10h-6V4', 'M14 10l6.5 -6.5', 'M4 14h6v6', 'M10 14l-6.5 6.5'],
  bell: ['M4.5 17.5c1.4 -1.5 2 -3.3 2 -5.7V10a5.5 5.5 0 0 1 11 0v1.8c0 2.4 .6 4.2 2 5.7z', 'M10 20.5h4'],
  quote: ['M10 12.5H4.5V6.5H10v6c0 2.8 -1.4 4.5 -4 5', 'M19.5 12.5H14V6.5h5.5v6c0 2.8 -1.4 4.5 -4 5'],
  bookmark: ['M6.5 3.5h11v17L12 16l-5.5 4.5z'],
  'git-commit': [circle(12, 12, 3.5), 'M2.5 12h6', 'M15.5 12h6'],
  'git-pull-request': [
    circle(6, 18, 2.5),
    'M6 15.5V4',
    circle(18, 18, 2.5),
    'M18 15.5V10a3.5 3.5 0 0 0 -3.5 -3.5H11',
    'M13.5 3.5l-3 3l3 3',
  ],
  'file-spreadsheet': ['M13.5 2.5H5v19h14V8z', 'M13.5 2.5V8H19', 'M5 11.75h14', 'M5 16.5h14', 'M10 11.75v9.75'],
  columns: ['M4 4h16v16H4z', 'M12 4v16'],
  rows: ['M4 4h16v16H4z', 'M4 12h16'],
  eye: [
    'M2.5 12c2.3 -4.2 5.4 -6.3 9.5 -6.3s7.2 2.1 9.5 6.3c-2.3 4.2 -5.4 6.3 -9.5 6.3s-7.2 -2.1 -9.5 -6.3z',
    circle(12, 12, 3),
  ],
  'eye-off': [
    'M3.5 3.5l17 17',
    'M9.5 5.9c.8 -.2 1.6 -.2 2.5 -.2c4.1 0 7.2 2.1 9.5 6.3c-.6 1.1 -1.3 2.1 -2.1 2.9',
    'M5.3 8.3c-1 .9 -1.9 2.2 -2.8 3.7c2.3 4.2 5.4 6.3 9.5 6.3c.9 0 1.7 -.1 2.5 -.3',
    'M9 12a3 3 0 0 0 3 3',
  ],
  save: ['M4 4h12.5L20 7.5V20H4z', 'M8 4v5h7V4', 'M8 20v-6h8v6'],
  upload: ['M12 15.5V4', 'M7 9l5 -5l5 5', 'M4 15v5h16v-5'],
  download: ['M12 4v11.5', 'M7 10.5l5 5l5 -5', 'M4 15v5h16v-5'],
  table: ['M4 5h16v14H4z', 'M4 10h16', 'M4 14.5h16', 'M10 10v9'],
  'file-code': ['M13.5 2.5H5v19h14V8z', 'M13.5 2.5V8H19', 'M10.3 12l-2.8 2.8l2.8 2.8', 'M13.7 12l2.8 2.8l-2.8 2.8'],
  'corner-down-left': ['M20 5v9H4.5', 'M9.5 9l-5 5l5 5'],
  zap: ['M13.5 3L5 13.5h6L10 21l9 -10.5h-6.5z'],
  hand: [
    'M6.75 12V6a1.5 1.5 0 0 1 3 0v5',
    'M9.75 11V4.2a1.5 1.5 0 0 1 3 0V11',
    'M12.75 11V5.2a1.5 1.5 0 0 1 3 0V12',
    'M15.75 12V8a1.5 1.5 0 0 1 3 0v6a7 7 0 0 1 -7 7c-2.6 0 -4.2 -1 -5.5 -3l-3.2 -5a1.5 1.5 0 0 1 2.5 -1.7l1.2 1.7',
  ],
  'mouse-pointer': ['M4.5 4l15.5 6l-7 3l-3 7z'],
  'arrow-right': ['M4 12h16', 'M14 6l6 6l-6 6'],
  'picture-in-picture': ['M2.5 5h19v14h-19z', 'M12.75 11.25h6v4.5h-6z'],
  square: ['M4 4h16v16H4z'],
  'git-fork': [
    circle(6, 5.5, 2.5),
    circle(18, 5.5, 2.5),
    circle(12, 18.5, 2.5),
    'M6 8v1.5A2.5 2.5 0 0 0 8.5 12h7A2.5 2.5 0 0 0 18 9.5V8',
    'M12 12v4',
  ],
  keyboard: [
    'M2.5 5.5h19v13h-19z',
    dot(6.75, 9.75),
    dot(10.25, 9.75),
    dot(13.75, 9.75),
    dot(17.25, 9.75),
    'M8.25 14.25h7.5',
  ],
  'undo-2': ['M9 5.25l-4.5 4.5l4.5 4.5', 'M4.5 9.75h10a4.6 4.6 0 0 1 0 9.2H10'],
  'bell-off': [
    'M3.5 3.5l17 17',
    'M8.8 5.5A5.5 5.5 0 0 1 17.5 10v1.8c0 1.1 .1 2.1 .4 3',
    'M6.5 9.8v2c0 2.4 -.6 4.2 -2 5.7H14',
    'M10 20.5h4',
  ],
  box: ['M12 2.8l8 4.4v9.6l-8 4.4l-8 -4.4V7.2z', 'M4 7.2l8 4.4l8 -4.4', 'M12 11.6v9.6'],
  vantrel: logoIconPaths,
  'audio-lines': ['M5.25 9v6', 'M9.75 4v16', 'M14.25 7.5v9', 'M18.75 10.5v3'],
  gauge: ['M5.5 18.5a9 9 0 1 1 13 0', 'M12 13.5l4 -4.5'],
  rings: [circle(8.5, 12, 5.5), circle(15.5, 12, 5.5)],
  rail: ['M7 3v18', 'M7 7v1a5 5 0 0 0 5 5a5 5 0 0 1 5 5v3'],
  'grid-dots': [5, 12, 19].flatMap((y) => [5, 12, 19].map((x) => circle(x, y, 1))),
  cpu: [
    'M6.5 6.5h11v11h-11z',
    'M10 10h4v4h-4z',
    'M10 3v3.5',
    'M14 3v3.5',
    'M10 17.5V21',
    'M14 17.5V21',
    'M3 10h3.5',
    'M3 14h3.5',
    'M17.5 10H21',
    'M17.5 14H21',
  ],
  plug: ['M8.5 3v5', 'M15.5 3v5', 'M5 8h14v2.5a7 7 0 0 1 -14 0z', 'M12 17.5V21'],
  repeat: ['M17 3l3.5 3.5L17 10', 'M3.5 11V6.5h17', 'M7 21l-3.5 -3.5L7 14', 'M20.5 13v4.5h-17'],
  diff: ['M12 3v14', 'M5 10h14', 'M5 21h14'],
  play: ['M7 4.5l12 7.5l-12 7.5z'],
  'square-check': ['M4 4h16v16H4z', 'M8 12.5l3 3l5 -6'],
} satisfies Readonly<Record<string, ReadonlyArray<string>>>

/**
 * `satisfies` checks the table's shape without widening its keys to `string`, so this is the union
 * of the names written there, and a misspelt one fails to compile. Renaming an entry thus shows up
 * wherever the name is typed; a lookup by plain string, as in `getIconPaths`, finds out at run
 * time and gives `undefined`.
 */
export type IconName = keyof typeof iconPaths

/**
 * The cast is needed because `Object.keys` gives `string[]` whatever the type of the object. Names
 * come in the order of the table, from `check` to `square-check`, since such keys keep the order
 * in which they were added; a name made of digits alone would jump to the front. This line has to
 * stay below the table, which can't be read before it is initialised.
 */
export const iconNames = Object.keys(iconPaths) as ReadonlyArray<IconName>

/**
 * Path data has no command for a circle, and a single arc can't do it, because an arc that ends
 * where it starts is not drawn. So the pen starts at the leftmost point, takes one half-turn to
 * the rightmost and a second one back. `circle(12, 12, 9)` becomes `M3 12a9 9 0 1 0 18 0a9 9 0 1 0
 * -18 0`: from 3 to 21 and back to 3, at height 12.
 */
function circle(x: number, y: number, r: number): string {
  // Lowercase `a` takes its end relative to the pen, so just the start depends on the centre, and
  // the steps of `2 * r` and `-2 * r` cancel out. Both arcs turn the same way (sweep flag 0); as
  // the second one travels backwards, it covers the other half, where a flag of 1 would retrace
  // the first.
  return `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`
}

/** A line so short that only its round ends show. */
function dot(x: number, y: number): string {
  // Moves down by a hundredth of a unit. Stroked 1.5 wide with round ends, as `Icon` does it,
  // `dot(12, 17)` becomes a spot from 16.25 to 17.76 in height. Its size therefore follows the
  // stroke width and can't be set here, and whoever draws these paths with flat ends gets next to
  // nothing.
  return `M${x} ${y}v.01`
}

/** Eight lines that run from one distance to another around the middle. */
function rays(from: number, to: number): ReadonlyArray<string> {
  // Gives the point at `distance` from the middle, 12 12, after `turn` of a full circle, clockwise
  // from the top. Sine goes to x and the cosine is subtracted from y, because y grows downwards in
  // SVG: a turn of 0 with distance 7 gives `12 5`, straight up, and a quarter turn gives `19 12`,
  // to the right.
  const at = (turn: number, distance: number) => {
    // Sine and cosine take radians: an eighth of a turn becomes a quarter of π, which is 45
    // degrees.
    const angle = turn * 2 * Math.PI
    // For an eighth of a turn at distance 7, both sine and cosine are about 0.7071, which makes
    // 4.95 each way and the text `16.95 7.05`.
    return `${round(12 + distance * Math.sin(angle))} ${round(12 - distance * Math.cos(angle))}`
  }
  // Each ray is a path of its own, from the near point to the far one. `rays(7, 9)` starts with
  // `M12 5L12 3` and goes on clockwise with `M16.95 7.05L18.36 5.64`. In `sun` that leaves 3 units
  // between the circle of radius 4 and the rays. The eight strings differ as long as the distances
  // aren't 0, which `Icon` relies on, since it uses each path as its key.
  return [0, 1, 2, 3, 4, 5, 6, 7].map((eighth) => `M${at(eighth / 8, from)}L${at(eighth / 8, to)}`)
}

/**
 * Keeps two decimals, so that the strings don't carry long tails such as 7.0502…; a hundredth of a
 * unit can't be seen at the usual icon sizes, where a whole unit is less than a pixel.
 */
function round(value: number): number {
  // 16.9497 becomes 1694.97, then 1695, then 16.95. The result is a number and not text, so whole
  // values print as `12`, where `toFixed(2)` would give `12.00`.
  return Math.round(value * 100) / 100
}
