/** The two marks that a line of the changelog may have; everything else is literal. */
interface TextRun {
  text: string
  isCode: boolean
  isBold: boolean
}

/** Asterisks inside a code span stay as they are; a code span may stand inside bold text. */
export function changelogTextRuns(line: string): TextRun[] {
  const spans: string[] = []
  const parked = line.replaceAll('\0', '').replace(/`([^`]+)`/g, (_, code) => `\0${spans.push(code) - 1}\0`)
  return parked
    .split(/\*\*([^*]+)\*\*/)
    .flatMap((part, boldAt) =>
      part.split('\0').map((text, codeAt) => ({
        text: codeAt % 2 ? spans[Number(text)]! : text,
        isCode: codeAt % 2 === 1,
        isBold: boldAt % 2 === 1,
      })),
    )
    .filter(run => run.text)
}
