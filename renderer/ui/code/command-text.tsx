/** A command. Names in Hebrew or Arabic keep their places in it: a row of them would be read from the right. */
export const CommandText = ({ text }: { text: string }) => {
  const [line = ''] = text.split('\n', 1)
  if (!fromRight.test(line)) return <>{text}</>
  return (
    <>
      {line.split(words).map((part, index) =>
        index % 2 === 0 ? (
          part
        ) : (
          <bdi key={index} dir="ltr">
            {part}
          </bdi>
        ),
      )}
      {text.slice(line.length)}
    </>
  )
}

const fromRight = /[\p{Script=Arabic}\p{Script=Hebrew}]/u
/** What stands in quotation marks is one. */
const words = /((?:"[^"]*"|'[^']*'|\S)+)/
