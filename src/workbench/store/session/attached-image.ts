// One image that travels with a message. A plain value: nothing refers back to the file it was made of.

export interface AttachedImage {
  readonly id: string
  readonly name: string
  readonly size: number // bytes
  readonly width: number // pixels, as is the height
  readonly height: number
  readonly dataUrl: string
  readonly firstFrameOnly?: true // of a GIF
}
