// The programs that the systems' own scripting hosts run for us: they reach what the system recognises in pictures.
// Each prints a JSON list with one entry for each picture, in their order.

/** JavaScript for the Mac's scripting host. Its arguments are pictures. */
export const MAC_TEXT = `
ObjC.import('Foundation')
ObjC.import('Vision')

function linesOf(file) {
  const request = $.VNRecognizeTextRequest.alloc.init
  request.recognitionLevel = 0 // the accurate one
  request.usesLanguageCorrection = false
  request.recognitionLanguages = $(['en-US', 'zh-Hans'])
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions($.NSURL.fileURLWithPath(file), $({}))
  handler.performRequestsError($([request]), null)
  const lines = []
  const found = request.results
  for (let index = 0; index < Number(found.count); index++) {
    const line = found.objectAtIndex(index)
    const readings = line.topCandidates(1)
    if (Number(readings.count) === 0) continue
    const best = readings.objectAtIndex(0)
    const { origin, size } = line.boundingBox // counted from the bottom left
    lines.push({
      text: ObjC.unwrap(best.string),
      confidence: Number(best.confidence),
      x: origin.x,
      y: 1 - origin.y - size.height,
      w: size.width,
      h: size.height,
    })
  }
  return lines
}

function run(files) {
  return JSON.stringify(files.map(linesOf))
}
`

/** JavaScript for the Mac's scripting host. Its arguments are pairs of a picture and the prefix of its masks. */
export const MAC_SUBJECTS = `
ObjC.import('Foundation')
ObjC.import('Vision')
ObjC.import('CoreImage')
ObjC.import('CoreGraphics')

const context = $.CIContext.context
const grey = $.CGColorSpaceCreateDeviceGray()

function masksOf(file, prefix) {
  const request = $.VNGenerateForegroundInstanceMaskRequest.alloc.init
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions($.NSURL.fileURLWithPath(file), $({}))
  const written = []
  if (!handler.performRequestsError($([request]), null) || Number(request.results.count) === 0) return written
  const seen = request.results.objectAtIndex(0)
  const instances = seen.allInstances
  let index = Number(instances.firstIndex)
  while (index < 1000 && written.length < 50) {
    const one = $.NSIndexSet.indexSetWithIndex(index)
    const mask = seen.generateScaledMaskForImageForInstancesFromRequestHandlerError(one, handler, null)
    const picture = $.CIImage.imageWithCVPixelBuffer(mask)
    const target = prefix + '-' + index + '.png'
    const url = $.NSURL.fileURLWithPath(target)
    const isWritten = context.writePNGRepresentationOfImageToURLFormatColorSpaceOptionsError(
      picture, url, $.kCIFormatL8, grey, $({}), null)
    if (isWritten) written.push(target)
    index = Number(instances.indexGreaterThanIndex(index))
  }
  return written
}

function run(args) {
  const masks = []
  for (let at = 0; at + 1 < args.length; at += 2) masks.push(masksOf(args[at], args[at + 1]))
  return JSON.stringify(masks)
}
`

/**
 * For Windows PowerShell 5.1. The pictures come as a JSON list on its standard input, which it reads in the system's
 * code page: only ASCII arrives whole. The lists are put together by hand, because ConvertTo-Json turns a list of one
 * into its element.
 */
export const WINDOWS_TEXT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Runtime.WindowsRuntime
$null = [Windows.Storage.StorageFile, Windows.Storage, ContentType = WindowsRuntime]
$null = [Windows.Media.Ocr.OcrEngine, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Graphics.Imaging.BitmapDecoder, Windows.Graphics, ContentType = WindowsRuntime]
$asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
  $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
  $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation\`1'
} | Select-Object -First 1
function Wait-For($operation, [Type] $type) {
  $task = $asTask.MakeGenericMethod($type).Invoke($null, @($operation))
  $null = $task.Wait(-1)
  $task.Result
}

$engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages()
if ($null -eq $engine) { throw 'no language to read' }
$paths = [Console]::In.ReadToEnd() | ConvertFrom-Json
$pictures = foreach ($path in $paths) {
  $file = Wait-For ([Windows.Storage.StorageFile]::GetFileFromPathAsync($path)) ([Windows.Storage.StorageFile])
  $stream = Wait-For ($file.OpenAsync([Windows.Storage.FileAccessMode]::Read)) ([Windows.Storage.Streams.IRandomAccessStream])
  $decoder = Wait-For ([Windows.Graphics.Imaging.BitmapDecoder]::CreateAsync($stream)) ([Windows.Graphics.Imaging.BitmapDecoder])
  $bitmap = Wait-For ($decoder.GetSoftwareBitmapAsync()) ([Windows.Graphics.Imaging.SoftwareBitmap])
  $read = Wait-For ($engine.RecognizeAsync($bitmap)) ([Windows.Media.Ocr.OcrResult])
  $lines = foreach ($line in $read.Lines) {
    $boxes = @($line.Words | ForEach-Object { $_.BoundingRect })
    $left = ($boxes | ForEach-Object { $_.X } | Measure-Object -Minimum).Minimum
    $top = ($boxes | ForEach-Object { $_.Y } | Measure-Object -Minimum).Minimum
    $right = ($boxes | ForEach-Object { $_.X + $_.Width } | Measure-Object -Maximum).Maximum
    $bottom = ($boxes | ForEach-Object { $_.Y + $_.Height } | Measure-Object -Maximum).Maximum
    ConvertTo-Json -Compress -InputObject ([ordered] @{
      text = $line.Text
      confidence = 0.8
      x = $left / $bitmap.PixelWidth
      y = $top / $bitmap.PixelHeight
      w = ($right - $left) / $bitmap.PixelWidth
      h = ($bottom - $top) / $bitmap.PixelHeight
    })
  }
  $stream.Dispose()
  '[' + (@($lines) -join ',') + ']'
}
$answer = [Text.Encoding]::UTF8.GetBytes('[' + (@($pictures) -join ',') + ']')
$output = [Console]::OpenStandardOutput()
$output.Write($answer, 0, $answer.Length)
`
