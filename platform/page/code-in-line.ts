/** Code among words, between any number of backquotes. It may take several lines, but no empty one. */
export const codeInLine = /(?<!`)(?<marks>`+)(?!`)(?:.|\n(?![ \t]*\n))*?[^`]\k<marks>(?!`)/g
