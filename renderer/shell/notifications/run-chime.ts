const TONES = [
  { frequency: 660, delay: 0 },
  { frequency: 880, delay: 0.12 },
]
const SILENCE = 0.0001 // an exponential ramp can't start or end at zero
const CLOSE_AFTER = 800

/** Two soft tones, for a person who isn't looking. */
export function playRunChime() {
  if (typeof AudioContext === 'undefined') return
  try {
    const audio = new AudioContext()
    for (const { frequency, delay } of TONES) {
      const start = audio.currentTime + delay
      const tone = new OscillatorNode(audio, { frequency })
      const volume = new GainNode(audio, { gain: SILENCE })
      volume.gain.setValueAtTime(SILENCE, start)
      volume.gain.exponentialRampToValueAtTime(0.12, start + 0.02)
      volume.gain.exponentialRampToValueAtTime(SILENCE, start + 0.3)
      tone.connect(volume).connect(audio.destination)
      tone.start(start)
      tone.stop(start + 0.32)
    }
    setTimeout(() => void audio.close().catch(() => {}), CLOSE_AFTER)
  } catch {
    // No sound device: there is nothing to be heard.
  }
}
