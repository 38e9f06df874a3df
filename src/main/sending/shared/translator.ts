/** The translator of the main process or of a page. */
export type Translator = (key: string, params: Record<string, string | number>) => string
