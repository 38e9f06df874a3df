/*
 * Draws the badge count into the page's icon and puts the plain icon back when there is nothing to
 * show. Two queries supply the loaded picture and the count, and three settings decide on
 * visibility, limit and color. An effect combines them and writes a new link address whenever one
 * changes. It must be called within an effect scope, whose end restores the original icon.
 */
import { onScopeDispose, watchEffect } from 'vue'
import { dockSettings } from '#main/desktop/settings.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'

const SIZE = 128
/**
 * Diameter of the disc, in pixels of the 128-pixel canvas.
 */
const DISC = 88
const COLORS = { red: '#d93025', blue: '#1a73e8', green: '#188038', orange: '#e37400', purple: '#9334e6' }

/** Windows shows a page's icon on its taskbar button, so the number is drawn onto that. */
export function followTaskbarBadge(): void {
  const link = document.querySelector<HTMLLinkElement>('link[rel=icon]')!
  // Read before the first badge is drawn, since the same link is overwritten later and would then
  // give a picture with a number on it.
  const plain = link.href
  onScopeDispose(() => (link.href = plain))
  const { data: icon } = useQuery(() => loadPicture(plain))
  const { data: count } = useQuery(() => window.badgeAPI.getCount(), {
    initial: 0,
    staleOn: ['badge:count-changed'],
  })
  const isShown = useSetting(dockSettings.showBadge)
  const maxDisplay = useSetting(dockSettings.badgeMaxDisplay)
  const color = useSetting(dockSettings.badgeColor)
  watchEffect(() => {
    // While the picture loads the effect depends on it alone; its arrival runs the effect again,
    // which then follows the count and settings too.
    if (!icon.value) return
    const text = formatBadgeCount(count.value, maxDisplay.value)
    link.href =
      isShown.value && count.value > 0
        ? withBadge(icon.value, text, COLORS[color.value] ?? COLORS.red)
        : plain
  })
}

async function loadPicture(src: string): Promise<HTMLImageElement> {
  const picture = Object.assign(new Image(), { src })
  // Waits until the pixels are ready, because drawing an image that has not loaded would leave the
  // canvas blank.
  await picture.decode()
  return picture
}

function formatBadgeCount(count: number, maxDisplay: string): string {
  // Any setting but '999+' has the limit 99, which 'exact' then ignores. A count of 120 becomes
  // "99+" by default, "120" under '999+' and "120" under 'exact'.
  const limit = maxDisplay === '999+' ? 999 : 99
  return maxDisplay === 'exact' || count <= limit ? String(count) : `${limit}+`
}

function withBadge(icon: HTMLImageElement, text: string, color: string): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: SIZE, height: SIZE })
  const pen = canvas.getContext('2d')!
  // 128 - 44 = 84 on both axes, so the disc reaches from 40 to 128 and touches the right and lower
  // edges.
  const middle = SIZE - DISC / 2
  pen.drawImage(icon, 0, 0, SIZE, SIZE)
  pen.fillStyle = color
  pen.arc(middle, middle, DISC / 2, 0, 2 * Math.PI)
  pen.fill()
  pen.fillStyle = 'white'
  // One or two characters get 88 * 0.55 = 48.4 px, longer texts 88 * 0.42, about 37 px.
  pen.font = `700 ${DISC * (text.length < 3 ? 0.55 : 0.42)}px Arial, sans-serif`
  pen.textAlign = 'center'
  pen.textBaseline = 'middle'
  // The last argument caps the width at the disc's diameter, so a long exact count is squeezed and
  // does not run over. The small shift of 1.76 px moves the text down from the exact middle.
  pen.fillText(text, middle, middle + DISC * 0.02, DISC)
  return canvas.toDataURL()
}
