import { onUnmounted } from 'vue'

const PHOTO_SIZE = 256

/**
 * Returns a function that lets the user choose a picture and stores it small; that returns its path, or null when
 * none was chosen, and throws for a file that is no picture. What no saved contact names goes with the component.
 */
export function usePhotoPicker(): () => Promise<string | null> {
  const { contactAPI, windowAPI } = window
  const held: string[] = []
  onUnmounted(() => held.length > 0 && contactAPI.releaseProfileImages(held))

  return async () => {
    const [file] = await windowAPI.chooseImageFiles()
    if (!file) return null
    const picked = await contactAPI.readPickedImage(file.filePath)
    const bytes = picked && (await squareOf(new Blob([new Uint8Array(picked.bytes)], { type: picked.type })))
    const path = bytes && (await contactAPI.storeProfileImage({ bytes, name: 'photo.png' }))
    if (!path) throw new Error('The photo could not be stored')
    held.push(path)
    return path
  }
}

async function squareOf(picture: Blob): Promise<Uint8Array> {
  const bitmap = await createImageBitmap(picture)
  const side = Math.min(bitmap.width, bitmap.height)
  const canvas = new OffscreenCanvas(PHOTO_SIZE, PHOTO_SIZE)
  const context = Object.assign(canvas.getContext('2d')!, { imageSmoothingQuality: 'high' })
  context.drawImage(
    bitmap,
    (bitmap.width - side) / 2,
    (bitmap.height - side) / 2,
    side,
    side,
    0,
    0,
    PHOTO_SIZE,
    PHOTO_SIZE,
  )
  bitmap.close()
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
}
