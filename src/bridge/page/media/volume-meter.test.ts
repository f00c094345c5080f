import { expect, test } from 'vitest';
import { registerVolumeMeter } from './volume-meter';

/** Runs the function with what the audio thread offers. */
function startOnAudioThread() {
  const thread = { time: 0, messages: [] as { eventType: string; volume: number }[] };
  class AudioWorkletProcessor {
    port = { postMessage: (message: (typeof thread.messages)[number]) => thread.messages.push(message) };
  }
  type Meter = new () => { process(inputs: Float32Array[][]): boolean };
  const registeredMeters = new Map<string, Meter>();
  const scope = {
    AudioWorkletProcessor,
    registerProcessor: (name: string, meter: Meter) => registeredMeters.set(name, meter),
    get currentTime() {
      return thread.time;
    },
  };
  new Function('scope', `with (scope) { (${registerVolumeMeter})() }`)(scope);
  const meter = new (registeredMeters.get('vumeter')!)();
  const processAt = (time: number, inputs: number[][][]) => {
    thread.time = time;
    return meter.process(inputs.map(channels => channels.map(samples => Float32Array.from(samples))));
  };
  return { processAt, messages: thread.messages };
}

test('the volume is reported every half second, and a short sound still counts in the next report', () => {
  const { processAt, messages } = startOnAudioThread();
  processAt(0.4, [[[0.5, -0.5]]]);
  expect(messages).toEqual([]);
  processAt(0.6, [[[0, 0]]]);
  processAt(0.7, [[[1, 1]]]);
  expect(messages).toEqual([{ eventType: 'volume', volume: 40 }]);
  expect(processAt(2, [])).toBe(true);
  expect(messages).toHaveLength(1);
});
