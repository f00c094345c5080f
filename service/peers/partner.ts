/** A partner's page, as for payments: it lies in a frame, and leads the page around it to `back` when it is done. */
import type { Peer } from '../server';

export const peer: Peer = {
  name: 'partner',
  routes: [
    {
      method: 'GET',
      path: '/partner',
      answer: ({ query }) => ({
        headers: { 'content-type': 'text/html' },
        body: `<script>parent.location.href = ${JSON.stringify(query.get('back'))}</script>`,
      }),
    },
  ],
};
