import { titleAward } from '../../../../artwork/title-award';

export default titleAward(3);
