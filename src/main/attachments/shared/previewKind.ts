const DRAWN_IMAGE = /^image\/(?:x-)?(?:a?png|p?jpe?g|gif|webp|avif|(?:ms-)?bmp|svg\+xml|icon)$/
const MARKUP_TYPES = ['text/html', 'text/xml', 'application/xhtml+xml']

/** How the app itself shows a file. What has no preview opens in its program. */
export function previewKindOf(file: {
  filename: string
  mime_type?: string | null
}): 'image' | 'pdf' | 'text' | 'mail' | 'none' {
  const type = (file.mime_type ?? '').toLowerCase().split(';', 1)[0]!.trim()
  if (DRAWN_IMAGE.test(type)) return 'image'
  if (type === 'application/pdf') return 'pdf'
  if (type === 'message/rfc822' || /\.eml$/i.test(file.filename)) return 'mail'
  const isMarkup = MARKUP_TYPES.includes(type) || /(?:^|\.)(?:html?|xhtml|xml)$/i.test(file.filename)
  return !isMarkup && (type === '' || type.startsWith('text/')) ? 'text' : 'none'
}
