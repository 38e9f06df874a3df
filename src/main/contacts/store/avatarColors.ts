/**
 * Turns an address into an avatar's background and text colours: the address is hashed to a hue,
 * the hue becomes red, green and blue channels, and their luminance picks black or white text.
 */
const SATURATION = 0.65
const LIGHTNESS = 0.55

/** The colours of a new contact's avatar: the same address always gives the same ones. */
export function avatarColorsOf(email: string) {
  let hash = 0
  for (const unit of (email.toLowerCase() || 'default').split(''))
    hash = (hash << 5) - hash + unit.charCodeAt(0)
  const channels = channelsOfHue(Math.abs(hash) % 360)
  return {
    background_color_hex: channels.map(channel => channel.toString(16).padStart(2, '0')).join(''),
    font_color_hex: luminance(channels) > 0.5 ? '000000' : 'FFFFFF',
  }
}

function channelsOfHue(hue: number): number[] {
  const chroma = SATURATION * Math.min(LIGHTNESS, 1 - LIGHTNESS)
  return [0, 8, 4].map(offset => {
    // Hue 0 gives k = 0, 8 and 4 for red, green and blue, hence 215, 66 and 66; that is d74242,
    // dark enough for white text.
    const k = (offset + hue / 30) % 12
    return Math.round(255 * (LIGHTNESS - chroma * Math.max(-1, Math.min(k - 3, 9 - k, 1))))
  })
}

function luminance(channels: number[]): number {
  const [red = 0, green = 0, blue = 0] = channels
    .map(channel => channel / 255)
    .map(share => (share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4))
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
