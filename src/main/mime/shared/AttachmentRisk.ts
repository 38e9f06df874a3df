// Judges and shows the names of files from mail. Pure, so that workers and pages can use it too.

const setOf = (words: string) => new Set(words.split(/\s+/))

const DANGEROUS_EXTENSIONS = setOf(`exe scr com bat cmd ps1 psm1 ps2 vbs vbe js jse wsf wsh ws msi msp msc dll
  pif hta cpl inf reg lnk sct prg shb its chm application vb wsc ps1xml ps2xml psc1 psc2 psd1 psdm1 cdxml pssc
  py pyw pyz pyzw pyc pyo pl appinstaller msix msixbundle appx appxbundle msu mst appref-ms xbap jnlp gadget
  diagcab cab printerexport vsto settingcontent-ms appcontent-ms scf theme themepack wsb one onepkg ade adp
  mde accde mad maf mag mam maq mar mas mat mau mav maw command tool terminal term app scpt scptd workflow
  prefpane saver desktop run appimage sh csh ksh bin deb rpm flatpak flatpakref snap iso img vhd vhdx dmg
  sparseimage pkg mpkg jar xll iqy slk oxt`)
const SHORTCUT_EXTENSIONS = setOf(`url website rdp searchconnector-ms library-ms search-ms udl asx xnk oqy dqy
  rqy webloc inetloc fileloc afploc ftploc mailloc newsloc vncloc`)
const MACRO_EXTENSIONS = setOf(`docm xlsm pptm dotm xltm potm xlam ppam sldm ppsm vsdm vssm vstm dot xlt pot
  xla ppa wbk xlsb mdb mda mdt mdw mdz accdb accda accdr accdt`)
const SYSTEM_SETTINGS_EXTENSIONS = setOf('mobileconfig cer crt der prf')
const WEB_CONTENT_EXTENSIONS = setOf('html htm xhtml xht shtml mht mhtml svg svgz webarchive')
/** What a disguised file pretends to be. */
const DOCUMENT_EXTENSIONS = setOf(
  'pdf doc docx xls xlsx ppt pptx txt csv rtf odt ods odp jpg jpeg png gif svg',
)
/** Whatever stands in these, systems open them with a program for text, mail or dates. */
const TEXT_EXTENSIONS =
  setOf(`md markdown json geojson ipynb opml eml mbox ics vcf log yaml yml css diff patch tex srt
  vtt po sql`)
const DISGUISABLE_EXTENSIONS = new Set([
  ...DANGEROUS_EXTENSIONS,
  ...SHORTCUT_EXTENSIONS,
  ...WEB_CONTENT_EXTENSIONS,
  ...SYSTEM_SETTINGS_EXTENSIONS,
])
/** Browsers show these, and run the page that such a file may hold. */
const XML_EXTENSIONS = setOf('xml xsl xslt rss atom rdf')
const PAGE_IN_XML =
  /1999\/xhtml|<\?xml-stylesheet|<!ENTITY|xmlns(?::[\w.-]{1,99})?\s{0,99}=\s{0,99}["'][^"'<&]{0,99}&/
const DANGEROUS_MIMETYPES =
  setOf(`application/x-msdownload application/x-msdos-program application/x-executable
  application/x-dosexec application/hta application/x-bat application/x-sh application/x-shellscript`)

const BIDI_CONTROL_CHARS = /[\u202a-\u202e\u2066-\u2069\u200e\u200f\u061c]/g
const CONTROL_CHARS = /[\u0000-\u001f\u007f]/g

export type RiskKind =
  | 'double_extension'
  | 'executable'
  | 'shortcut'
  | 'macro'
  | 'system_settings'
  | 'mime_mismatch'
  | 'web_content'

type RiskVerdict =
  | { risky: false; ext: string }
  | { risky: true; kind: RiskKind; ext: string; maskedAs?: string; mime?: string }

/**
 * Whether the system might execute a file, or act on it, when it is opened. Pass the name that
 * the file has on disk: cleaning or shortening a name can change its extension.
 */
export function classifyAttachmentRisk(filename: unknown, mimeType?: string | null): RiskVerdict {
  const extensions = effectiveFilename(filename).toLowerCase().split('.').slice(1)
  const ext = extensions.pop() ?? ''
  const mime = mimeType?.toLowerCase() ?? ''
  const maskedAs = extensions.map(earlier => earlier.trim()).find(earlier => DOCUMENT_EXTENSIONS.has(earlier))

  if (maskedAs && DISGUISABLE_EXTENSIONS.has(ext))
    return { risky: true, kind: 'double_extension', ext, maskedAs }
  if (DANGEROUS_EXTENSIONS.has(ext)) return { risky: true, kind: 'executable', ext }
  if (SHORTCUT_EXTENSIONS.has(ext)) return { risky: true, kind: 'shortcut', ext }
  if (MACRO_EXTENSIONS.has(ext)) return { risky: true, kind: 'macro', ext }
  if (SYSTEM_SETTINGS_EXTENSIONS.has(ext)) return { risky: true, kind: 'system_settings', ext }
  if (DOCUMENT_EXTENSIONS.has(ext) && DANGEROUS_MIMETYPES.has(mime))
    return { risky: true, kind: 'mime_mismatch', ext, mime }
  if (WEB_CONTENT_EXTENSIONS.has(ext)) return { risky: true, kind: 'web_content', ext }
  return { risky: false, ext }
}

/**
 * Whether the content makes a file risky whose name does not: the system goes by the content where it does not know
 * the extension.
 */
export function classifyContentRisk(filename: unknown, content: Uint8Array): RiskVerdict {
  const ext = effectiveFilename(filename).toLowerCase().split('.').slice(1).pop() ?? ''
  const head = asText(content.subarray(0, 1024))
  if (DOCUMENT_EXTENSIONS.has(ext) || TEXT_EXTENSIONS.has(ext)) return { risky: false, ext }
  if (/^(?:MZ|\x7fELF|#!|(?:\s*#.*\n)*\s*\[Desktop Entry\])/.test(head))
    return { risky: true, kind: 'executable', ext }
  // A file that begins with a comment is a page to the system, wherever its first element stands.
  if (/^\s*<!--|<(?:!doctype\s+html|html|head|title|body|h1|script|svg|iframe|meta)\b/i.test(head))
    return { risky: true, kind: 'web_content', ext }
  if (XML_EXTENSIONS.has(ext) && PAGE_IN_XML.test(asText(content)))
    return { risky: true, kind: 'web_content', ext }
  return { risky: false, ext }
}

/** Without the zeros of UTF-16. */
const asText = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes).replaceAll('\0', '')

/** The name that the system acts on: Windows ignores dots and blanks at its end. */
function effectiveFilename(filename: unknown): string {
  return stripBidiControls(filename)
    .replace(CONTROL_CHARS, '')
    .replace(/(?<![.\s])[.\s]+$/, '')
}

/** How a name is shown anywhere, so that neither reversed text nor padding hides its extension. */
export function sanitizeDisplayFilename(filename: unknown): string {
  return stripBidiControls(filename).replace(CONTROL_CHARS, '').replace(/\s+/g, ' ').trim()
}

export function stripBidiControls(text: unknown): string {
  return String(text ?? '').replace(BIDI_CONTROL_CHARS, '')
}

/** Puts "_" for each character that some file system does not allow in a name. */
export function replaceReservedNameChars(name: string): string {
  return name.replace(/[\\/:*?"<>|]/g, '_')
}
