// Transparent films for editing programs: ProRes 4444 in the colours of Rec. 709.

export const REC709 =
  'scale=out_color_matrix=bt709,setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709'

export const PRORES_4444 = [
  ...['-c:v', 'prores_ks', '-profile:v', '4444', '-pix_fmt', 'yuva444p10le', '-vendor', 'apl0'],
  // The finest steps are what the encoder comes to by itself. Told at once, it takes a third of the time.
  ...['-qscale:v', '1', '-movflags', '+write_colr'],
]
