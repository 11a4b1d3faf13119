// The speech worker: a process of its own, so that a crash of the native recognizer leaves the application alone.

import { join } from 'node:path'
import { type Recognizer, recogniseSpeech, type SpeechJob, type SpeechMessage } from './recogniseSpeech'
import { SAMPLE_RATE } from './speechAudio'

// The package is optional: it has no build for some computers.
type Sherpa = {
  /**
   * Typed by hand with just the members used below, so a misspelt config key passes the type
   * checker.
   */
  OfflineRecognizer: new (
    config: object,
  ) => {
    createStream: () => { acceptWaveform: (wave: { samples: Float32Array; sampleRate: number }) => void }
    decode: (stream: object) => void
    getResult: (stream: object) => ReturnType<Recognizer>
  }
}

async function loadSherpa(): Promise<Sherpa> {
  try {
    // With a plain string in `import()`, the type checker would look the package up and complain
    // wherever it is not installed.
    const packageName = 'sherpa-onnx-node'
    const { default: sherpa } = (await import(packageName)) as { default: Sherpa }
    return sherpa
  } catch (cause) {
    // Whatever keeps the package from loading ends in this one message; the real reason stays in
    // `cause`.
    throw new Error('speech recognition is not available on this computer', { cause })
  }
}

async function openRecognizer(modelDir: string): Promise<Recognizer> {
  const { OfflineRecognizer } = await loadSherpa()
  const recognizer = new OfflineRecognizer({
    featConfig: { sampleRate: SAMPLE_RATE, featureDim: 80 },
    modelConfig: {
      transducer: {
        encoder: join(modelDir, 'encoder.int8.onnx'),
        decoder: join(modelDir, 'decoder.int8.onnx'),
        joiner: join(modelDir, 'joiner.int8.onnx'),
      },
      tokens: join(modelDir, 'tokens.txt'),
      numThreads: 4,
      provider: 'cpu',
      debug: 0,
      modelType: 'nemo_transducer',
    },
  })
  // The models are loaded once for the life of the process, while a fresh stream per call keeps
  // one stretch of audio out of the result of the next.
  return samples => {
    const stream = recognizer.createStream()
    stream.acceptWaveform({ samples, sampleRate: SAMPLE_RATE })
    recognizer.decode(stream)
    return recognizer.getResult(stream)
  }
}

// A process takes one job: `once` drops the listener after the first message, so a second job
// needs a new process.
process.once('message', job => {
  const send = (message: SpeechMessage) => void process.send?.(message)
  void recogniseSpeech(job as SpeechJob, openRecognizer, send)
})
