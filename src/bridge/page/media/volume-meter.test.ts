import { expect, test } from 'vitest';
import { registerVolumeMeter } from './volume-meter';

/** Runs the function as the audio thread does: from its text, without the rest of its module. */
function startOnAudioThread() {
  const thread = { time: 0, told: [] as { eventType: string; volume: number }[] };
  class AudioWorkletProcessor {
    port = { postMessage: (message: (typeof thread.told)[number]) => thread.told.push(message) };
  }
  type Meter = new () => { process(inputs: Float32Array[][]): boolean };
  const registered = new Map<string, Meter>();
  const scope = {
    AudioWorkletProcessor,
    registerProcessor: (name: string, meter: Meter) => registered.set(name, meter),
    get currentTime() {
      return thread.time;
    },
  };
  new Function('scope', `with (scope) { (${registerVolumeMeter})() }`)(scope);
  const meter = new (registered.get('vumeter')!)();
  const hear = (time: number, inputs: number[][][]) => {
    thread.time = time;
    return meter.process(inputs.map(channels => channels.map(samples => Float32Array.from(samples))));
  };
  return { hear, told: thread.told };
}

test('the volume is reported every half second, and a short sound still counts in the next report', () => {
  const { hear, told } = startOnAudioThread();
  hear(0.4, [[[0.5, -0.5]]]);
  expect(told).toEqual([]);
  hear(0.6, [[[0, 0]]]);
  hear(0.7, [[[1, 1]]]);
  expect(told).toEqual([{ eventType: 'volume', volume: 40 }]);
  expect(hear(2, [])).toBe(true);
  expect(told).toHaveLength(1);
});
